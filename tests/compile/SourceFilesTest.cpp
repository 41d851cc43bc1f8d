// Tests that compiling a stranger's story neither reads nor writes files outside of the story's folders.

#include <fstream>

#include <gmock/gmock.h>

#include "TemporaryFolder.h"
#include "compile/Assets.h"
#include "compile/Script.h"
#include "compile/SourceFiles.h"

namespace Plotvane {
namespace {

namespace fs = std::filesystem;
using namespace std::string_literals;

struct SourceFilesTest : testing::Test {
  SourceFilesTest() {
    for (const char* name : {"secret.png", "media/characters/girl.png", "media/pictures/own.png"}) {
      fs::create_directories((root.path / name).parent_path());
      fs::copy_file(SOURCES "/characters/girl_tex.png", root.path / name);
    }
  }

  void WriteMedia(const std::string& name, const std::string& text) const {
    fs::create_directories((media / name).parent_path());
    std::ofstream(media / name) << text;
  }

  /// Returns the message of the error, or an empty text if the file is accepted.
  std::string GetError(const std::string& name) const {
    try {
      assets.GetFiles(name, Compile::FileKind::Data);
      return "";
    } catch (const Compile::StoryError& error) {
      return error.what();
    }
  }

  const TemporaryFolder root;
  const fs::path media = root.path / "media";
  const RecordTypes types;
  const Compile::Assets assets{types, media};
};

TEST_F(SourceFilesTest, RejectsPathsOutsideMediaFolder) {
  // A character's files get normalized names. This removes the zero-width spaces, so that ".." remains.
  const std::string dots = ".\u200B.";
  WriteMedia("characters/" + dots + "/" + dots + "/secret.png", "");
  WriteMedia("characters/gull_tex.json", R"({"imagePath": "../secret.png", "SubTexture": []})");
  WriteMedia("effects/atlas.json", R"({"frames": {}, "meta": {"image": "../secret.png"}, "emitters": []})");
  for (const std::string& name : {"../secret.png"s, (root.path / "secret.png").string(),
                                  "characters/" + dots + "/" + dots + "/secret.png",
                                  "characters/gull_tex.json"s, "effects/atlas.json"s})
    EXPECT_THAT(GetError(name), testing::HasSubstr("invalid file name")) << name;
}

TEST_F(SourceFilesTest, FollowsSymlinksOnlyWithinMediaFolder) {
  fs::create_symlink(media / "pictures/own.png", media / "pictures/own-link.png");
  fs::create_symlink(root.path / "secret.png", media / "pictures/secret.png");
  fs::create_symlink(root.path / "secret.png", media / "characters/girl_tex.png");
  fs::create_directory_symlink(root.path, media / "sounds");
  EXPECT_EQ(GetError("pictures/own-link.png"), "");
  for (const char* name : {"pictures/secret.png", "characters/girl.png", "sounds/secret.png"})
    EXPECT_THAT(GetError(name), testing::HasSubstr("is a link to a file outside")) << name;
}

TEST_F(SourceFilesTest, RejectsScriptsThatAreSymlinksToPrivateFiles) {
  std::ofstream(root.path / "passwords") << "ida: secret\n";
  fs::create_symlink(root.path / "passwords", media / "1-1.txt");
  EXPECT_THROW(Compile::Script::Read(media / "1-1.txt"), Compile::StoryError);
}

TEST_F(SourceFilesTest, RejectsOutputFolderWithSymlinksToOtherFolders) {
  const fs::path output = root.path / "output";
  EXPECT_NO_THROW(Compile::CheckOutputFolder(output));
  fs::create_directories(output / "en");
  EXPECT_NO_THROW(Compile::CheckOutputFolder(output));
  fs::create_directory_symlink(media, output / "en/pictures");
  EXPECT_THROW(Compile::CheckOutputFolder(output), Compile::StoryError);
}

}  // namespace
}  // namespace Plotvane
