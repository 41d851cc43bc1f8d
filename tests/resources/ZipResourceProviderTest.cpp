#include <memory>

#include <gmock/gmock.h>
#include <zip.h>

#include "TemporaryFolder.h"
#include "base/Log.h"
#include "platform/files/Files.h"
#include "resources/ZipResourceProvider.h"

namespace Plotvane {
namespace {

using testing::ElementsAre;
using testing::StartsWith;

std::optional<std::string> Load(ResourceProvider& provider, const std::string& path) {
  std::optional<std::string> text = "no answer";
  provider.LoadText(path, [&](std::optional<std::string> loaded) { text = std::move(loaded); });
  return text;
}

struct ZipResourceProviderTest : testing::Test {
  TemporaryFolder folder;
  std::string logged;
  Log::Sink before = Log::SetSink([this](Log::Level, std::string_view text) { logged += text; });
  ~ZipResourceProviderTest() override { Log::SetSink(before); }

  std::filesystem::path Archive(const std::vector<std::pair<const char*, std::string>>& files, int method) {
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

TEST_F(ZipResourceProviderTest, FindsFilesWhateverTheLetterCase) {
  const std::string large(3'000'000, 'x');
  const auto path = Archive({{"Images/Bg.PNG", "picture"}, {"images/ui/Ж.png", large}, {"imagesX/c.png", ""}},
                            ZIP_CM_DEFLATE);
  ZipResourceProvider fromFile(path), fromMemory(Files::Read(path).value());
  for (ZipResourceProvider* provider : {&fromFile, &fromMemory}) {
    EXPECT_TRUE(provider->IsOpen());
    EXPECT_EQ(Load(*provider, "images/bg.png"), "picture");
    EXPECT_EQ(Load(*provider, "IMAGES/UI/ж.PNG"), large);
    EXPECT_EQ(Load(*provider, "imagesx/c.png"), "");
    for (const char* missing : {"/images/bg.png", "images", "images/"})
      EXPECT_EQ(Load(*provider, missing), std::nullopt);
    EXPECT_THAT(provider->List("Images/").value(), ElementsAre("bg.png", "ui/ж.png"));
    EXPECT_THAT(provider->List("images").value(), ElementsAre("/bg.png", "/ui/ж.png", "x/c.png"));
    EXPECT_EQ(provider->List("").value().size(), 3u);
  }
}

TEST_F(ZipResourceProviderTest, ASmallArchiveDoesNotFillTheMemory) {
  ZipResourceProvider provider(
      Archive({{"zeros", std::string(260 << 20, '\0')}, {"b", "x"}}, ZIP_CM_DEFLATE));
  EXPECT_EQ(Load(provider, "zeros"), std::nullopt);
  EXPECT_EQ(Load(provider, "b"), "x");
  EXPECT_THAT(logged, StartsWith("zeros is too large"));
}

TEST_F(ZipResourceProviderTest, DamageAnswersNothing) {
  const auto path = Archive({{"a", "picture"}, {"b", "sound"}}, ZIP_CM_STORE);
  Bytes bytes = Files::Read(path).value();
  bytes[AsText(bytes).find("picture")] ^= 1;
  ZipResourceProvider damaged(bytes);
  EXPECT_EQ(Load(damaged, "a"), std::nullopt);
  EXPECT_EQ(Load(damaged, "b"), "sound");
  EXPECT_EQ(logged, "");

  for (std::size_t length = 0; length < bytes.size(); length += 7)
    Load(*std::make_unique<ZipResourceProvider>(
             Bytes(bytes.begin(), bytes.begin() + static_cast<long>(length))),
         "b");
  logged.clear();
  ZipResourceProvider none(Bytes{1, 2, 3});
  EXPECT_THAT(logged, StartsWith("Unable to read zip, error: "));
  EXPECT_FALSE(none.IsOpen());
  EXPECT_EQ(Load(none, "a"), std::nullopt);
  EXPECT_EQ(none.List(""), std::nullopt);
  logged.clear();
  ZipResourceProvider missing(folder.path / "none.zip");
  EXPECT_THAT(logged,
              StartsWith("Unable to read zip file " + (folder.path / "none.zip").native() + " error: "));
}

}  // namespace
}  // namespace Plotvane
