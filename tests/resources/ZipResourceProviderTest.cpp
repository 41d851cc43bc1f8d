#include <gmock/gmock.h>
#include <zip.h>

#include "LogRecorder.h"
#include "TemporaryFolder.h"
#include "platform/files/Files.h"
#include "resources/ZipResourceProvider.h"

namespace Plotvane {
namespace {

using testing::ElementsAre;
using testing::IsEmpty;
using testing::StartsWith;

std::optional<std::string> Load(ResourceProvider& provider, const std::string& path) {
  std::optional<std::string> text = "callback not called";
  provider.LoadText(path, [&](std::optional<std::string> loaded) { text = std::move(loaded); });
  return text;
}

struct ZipResourceProviderTest : testing::Test {
  TemporaryFolder folder;
  LogRecorder log;

  /// Creates an archive with these files and an empty folder "images", and returns its path. `method` is one
  /// of libzip's compression methods.
  std::filesystem::path CreateArchive(const std::vector<std::pair<const char*, std::string>>& files,
                                      int method) {
    const auto path = folder.path / "story.zip";
    zip_t* archive = zip_open(path.c_str(), ZIP_CREATE | ZIP_TRUNCATE, nullptr);
    zip_dir_add(archive, "images", 0);
    for (const auto& [name, content] : files) {
      const auto index = zip_file_add(
          archive, name, zip_source_buffer(archive, content.data(), content.size(), 0), ZIP_FL_ENC_UTF_8);
      zip_set_file_compression(archive, static_cast<zip_uint64_t>(index), method, 0);
    }
    EXPECT_EQ(zip_close(archive), 0);
    return path;
  }
};

TEST_F(ZipResourceProviderTest, FindsFilesIgnoringCase) {
  const std::string largeFile(3'000'000, 'x');
  const auto path = CreateArchive(
      {{"Images/Bg.PNG", "picture"}, {"images/ui/Ж.png", largeFile}, {"imagesX/c.png", ""}}, ZIP_CM_DEFLATE);
  ZipResourceProvider fromFile(path), fromMemory(Files::Read(path).value());
  for (ZipResourceProvider* provider : {&fromFile, &fromMemory}) {
    EXPECT_TRUE(provider->IsOpen());
    EXPECT_EQ(Load(*provider, "images/bg.png"), "picture");
    EXPECT_EQ(Load(*provider, "IMAGES/UI/ж.PNG"), largeFile);
    EXPECT_EQ(Load(*provider, "imagesx/c.png"), "");
    for (const char* missing : {"/images/bg.png", "images", "images/"})
      EXPECT_EQ(Load(*provider, missing), std::nullopt);
    EXPECT_THAT(provider->List("Images/").value(), ElementsAre("bg.png", "ui/ж.png"));
    EXPECT_THAT(provider->List("images").value(), ElementsAre("/bg.png", "/ui/ж.png", "x/c.png"));
    EXPECT_EQ(provider->List("").value().size(), 3u);
  }
}

TEST_F(ZipResourceProviderTest, RejectsFilesThatWouldExhaustMemory) {
  ZipResourceProvider provider(
      CreateArchive({{"zeros", std::string(260 << 20, '\0')}, {"b", "x"}}, ZIP_CM_DEFLATE));
  EXPECT_EQ(Load(provider, "zeros"), std::nullopt);
  EXPECT_EQ(Load(provider, "b"), "x");
  EXPECT_THAT(log.messages, ElementsAre(StartsWith("zeros is too large")));
}

TEST_F(ZipResourceProviderTest, CorruptFileDoesNotAffectOtherFilesInArchive) {
  Bytes archive = Files::Read(CreateArchive({{"a", "picture"}, {"b", "sound"}}, ZIP_CM_STORE)).value();
  archive[AsText(archive).find("picture")] ^= 1;
  ZipResourceProvider corrupt(archive);
  EXPECT_EQ(Load(corrupt, "a"), std::nullopt);
  EXPECT_EQ(Load(corrupt, "b"), "sound");
  EXPECT_THAT(log.messages, IsEmpty());
}

TEST_F(ZipResourceProviderTest, TruncatedArchivesDoNotCauseCrash) {
  const Bytes archive = Files::Read(CreateArchive({{"a", "picture"}, {"b", "sound"}}, ZIP_CM_STORE)).value();
  for (std::size_t length = 0; length < archive.size(); length += 7) {
    ZipResourceProvider truncated(Bytes(archive.begin(), archive.begin() + static_cast<long>(length)));
    Load(truncated, "b");
  }
}

TEST_F(ZipResourceProviderTest, LogsArchivesThatCannotBeOpened) {
  ZipResourceProvider invalid(Bytes{1, 2, 3});
  EXPECT_THAT(log.messages, ElementsAre(StartsWith("Unable to read zip, error: ")));
  EXPECT_FALSE(invalid.IsOpen());
  EXPECT_EQ(Load(invalid, "a"), std::nullopt);
  EXPECT_EQ(invalid.List(""), std::nullopt);

  log.messages.clear();
  const std::filesystem::path missingPath = folder.path / "none.zip";
  ZipResourceProvider missing(missingPath);
  EXPECT_THAT(log.messages,
              ElementsAre(StartsWith("Unable to read zip file " + missingPath.native() + " error: ")));
}

}  // namespace
}  // namespace Plotvane
