#include <gtest/gtest.h>

#include "SmallDisk.h"
#include "platform/files/Files.h"
#include "platform/files/Folders.h"
#include "platform/files/Settings.h"

namespace Plotvane {
namespace {

namespace fs = std::filesystem;

Bytes ToBytes(std::string_view text) {
  return {text.begin(), text.end()};
}

TEST(Files, WriteReplacesFileDespiteLeftOverTemporaryFile) {
  const TemporaryFolder folder;
  const fs::path file = folder.path / "new" / "file";
  ASSERT_FALSE(Files::Write(file, AsBytes("first")));

  // A power failure during a write leaves the incomplete temporary file.
  ASSERT_FALSE(Files::Write(folder.path / "new" / "file.tmp", AsBytes("sec")));
  EXPECT_EQ(Files::Read(file), ToBytes("first"));
  ASSERT_FALSE(Files::Write(file, AsBytes("second"), Files::Access::OwnerOnly));
  EXPECT_EQ(Files::Read(file), ToBytes("second"));
  EXPECT_EQ(fs::status(file).permissions(), fs::perms::owner_read | fs::perms::owner_write);
}

TEST(Files, FailedWriteLeavesNoTemporaryFile) {
  const TemporaryFolder folder;
  const fs::path file = folder.path / "file";
  ASSERT_FALSE(Files::Write(file, AsBytes("content")));
  fs::create_directories(folder.path / "folder" / "subfolder");
  EXPECT_TRUE(Files::Write(folder.path / "folder", AsBytes("x")));
  EXPECT_TRUE(Files::Write(file / "below a file", AsBytes("x")));
  EXPECT_EQ(Files::ListRecursively(folder.path)->size(), 1u);
}

TEST(Files, ReadFailsForFoldersAndMissingFiles) {
  const TemporaryFolder folder;
  EXPECT_FALSE(Files::Read(folder.path));
  EXPECT_FALSE(Files::Read(folder.path / "missing"));
}

TEST(Files, WriteToFullDiskFailsAndKeepsPreviousFile) {
  const SmallDisk disk(2);
  if (!disk.isMounted) GTEST_SKIP() << "this system doesn't allow tests to mount a disk";
  const fs::path file = disk.folder.path / "file";
  ASSERT_FALSE(Files::Write(file, AsBytes("old")));
  EXPECT_EQ(Files::Write(file, Bytes(3 << 20)), std::errc::no_space_on_device);
  EXPECT_EQ(Files::Read(file), ToBytes("old"));
  EXPECT_EQ(Files::GetFreeDiskMegabytes(disk.folder.path), 1) << "a failed write must free its disk space";
  EXPECT_FALSE(Files::GetFreeDiskMegabytes("/no such folder"));
}

TEST(Files, ResolveInsideRejectsPathsOutsideOfFolder) {
  for (auto [relative, expected] : {std::pair{"a/b.png", "root/a/b.png"},
                                    {"a/../b", "root/b"},
                                    {"../root/b", "root/b"},
                                    {"pics/", "root/pics/"},
                                    {"", "root"}})
    EXPECT_EQ(Files::ResolveInside("root", relative).value(), expected) << relative;
  for (std::string_view relative : {"../a", "/etc/passwd", "a/../../root2/b", ".."})
    EXPECT_FALSE(Files::ResolveInside("root", relative)) << relative;
  EXPECT_FALSE(Files::ResolveInside("root", std::string_view("a\0b", 3)));
}

TEST(Files, IsValidFileNameRejectsPathsAndLongNames) {
  EXPECT_TRUE(Files::IsValidFileName("0123abcd.mp4"));
  for (const std::string& name :
       {std::string(), std::string(".."), std::string("a/b"), std::string(300, 'a')})
    EXPECT_FALSE(Files::IsValidFileName(name)) << name;
}

TEST(Files, LockFolderFailsWhileFolderIsLocked) {
  const TemporaryFolder folder, otherFolder;
  EXPECT_TRUE(Files::LockFolder(folder.path, {}));
  EXPECT_FALSE(Files::LockFolder(folder.path, {}));
  EXPECT_TRUE(Files::LockFolder(otherFolder.path, {}));
}

TEST(Folders, FollowXdgSpecification) {
  const TemporaryFolder home;
  setenv("XDG_DATA_HOME", (home.path / "d").c_str(), 1);
  setenv("XDG_CACHE_HOME", "relative", 1);
  setenv("HOME", home.path.c_str(), 1);
  const Folders folders = Folders::ForApplication("stories");
  EXPECT_EQ(folders.data, home.path / "d" / "stories");
  EXPECT_EQ(folders.cache, home.path / ".cache" / "stories") << "relative paths must be ignored";
  EXPECT_EQ(fs::status(folders.data).permissions(), fs::perms::owner_all);
}

TEST(Settings, PersistAcrossInstances) {
  const TemporaryFolder folder;
  const fs::path file = folder.path / "settings";
  {
    Settings settings(file);
    EXPECT_EQ(settings.GetInt("ep_count", -1), -1);
    settings.SetInt("ep_count", 12);
    settings.SetString("uuid", "a \"b\"\nж");
    EXPECT_TRUE(settings.Flush());
    settings.SetInt("jackpot.mute", 1);  // written by the destructor
  }
  EXPECT_EQ(fs::status(file).permissions(), fs::perms::owner_read | fs::perms::owner_write);
  const Settings settings(file);
  EXPECT_EQ(settings.GetInt("ep_count", -1), 12);
  EXPECT_EQ(settings.GetInt("jackpot.mute"), 1);
  EXPECT_EQ(settings.GetString("uuid"), "a \"b\"\nж");
  EXPECT_EQ(settings.GetString("ep_count", "none"), "none") << "a number must not be returned as text";
}

TEST(Settings, ReturnDefaultsIfFileIsCorrupt) {
  const TemporaryFolder folder;
  const fs::path file = folder.path / "settings";
  ASSERT_FALSE(Files::Write(file, AsBytes("{\"uuid\": \"a")));
  EXPECT_EQ(Settings(file).GetString("uuid"), "");
}

TEST(Settings, KeepValuesInMemoryIfWritingFails) {
  const TemporaryFolder folder;
  const fs::path file = folder.path / "file";
  ASSERT_FALSE(Files::Write(file, AsBytes("x")));
  Settings settings(file / "below a file");
  settings.SetInt("a", 1);
  EXPECT_FALSE(settings.Flush());
  EXPECT_EQ(settings.GetInt("a"), 1);
}

}  // namespace
}  // namespace Plotvane
