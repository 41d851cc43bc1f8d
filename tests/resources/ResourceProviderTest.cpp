#include <gmock/gmock.h>

#include "TemporaryFolder.h"
#include "platform/files/Files.h"
#include "resources/FileSystemResourceProvider.h"
#include "resources/ResourceProvider.h"

namespace Plotvane {
namespace {

using testing::ElementsAre;
using testing::UnorderedElementsAre;
using namespace std::string_literals;

/// Records the paths of all loads. Each file contains "ok".
struct FakeProvider final : ResourceProvider {
  std::vector<std::string> listedNames, loadedPaths;

  void LoadDataImplementation(const std::string& path, const BytesCallback& onLoaded) override {
    loadedPaths.push_back(path);
    onLoaded(Bytes{'o', 'k', 0});
  }
  std::optional<std::vector<std::string>> ListImplementation(const std::string&) override {
    return listedNames;
  }
};

TEST(ResourceProvider, DecodesTextInAllEncodings) {
  const std::string utf8Mark = "\xEF\xBB\xBF", utf16Mark = "\xFF\xFE", utf16BigEndianMark = "\xFE\xFF",
                    utf32Mark = "\xFF\xFE\0\0"s;
  struct Case {
    std::string data, text;
  };
  for (const auto& [data, text] : std::vector<Case>{{"Aж", "Aж"},
                                                    {"A\0\0"s, "A"},
                                                    {"\0\0"s, ""},
                                                    {"", ""},
                                                    {utf8Mark + "A\0"s, "A"},
                                                    {utf16Mark + "A\0b\0"s, "Ab"},
                                                    {utf16Mark + "A\0\0\0"s, "A"},
                                                    {utf16Mark + "A\0\0"s, "A"},
                                                    {utf16BigEndianMark + "\0A\x04\x36"s, "Aж"},
                                                    {utf32Mark + "A\0\0\0"s, "A"},
                                                    {utf16Mark + "A\0\x3D\xD8"s, "A\uFFFD"},
                                                    {"a\xC3(", "a\uFFFD("}})
    EXPECT_EQ(ResourceProvider::DecodeText(AsBytes(data)), text) << testing::PrintToString(data);
}

TEST(ForwardingResourceProvider, ForwardsCallsToCurrentProvider) {
  ForwardingResourceProvider forwarding;
  std::optional<std::string> text = "callback not called";
  const auto onLoaded = [&](std::optional<std::string> loaded) { text = std::move(loaded); };
  forwarding.LoadText("a", onLoaded);
  EXPECT_EQ(text, std::nullopt);
  EXPECT_EQ(forwarding.List(""), std::nullopt);

  const auto fake = std::make_shared<FakeProvider>();
  fake->listedNames = {"b/c.png", "/d.png"};
  forwarding.provider = fake;
  forwarding.LoadText("Dir\\A", onLoaded);
  EXPECT_EQ(text, "ok");
  forwarding.LoadText("", onLoaded);
  EXPECT_EQ(text, std::nullopt);
  EXPECT_THAT(fake->loadedPaths, ElementsAre("Dir\\A"));
  EXPECT_THAT(forwarding.List("a").value(), ElementsAre("b/c.png", "/d.png"));
  EXPECT_THAT(forwarding.List("a", true).value(), ElementsAre("a/b/c.png", "/d.png"));
}

TEST(FileSystemResourceProvider, ReadsOnlyFilesInItsFolder) {
  const TemporaryFolder folder;
  const std::filesystem::path root = folder.path / "stories";
  for (const char* name : {"stories/pics/a.png", "stories/pics/faces/b.png", "stories/empty", "secret"})
    ASSERT_FALSE(Files::Write(folder.path / name, AsBytes(name == "stories/empty"s ? "" : name)));
  FileSystemResourceProvider provider(root);

  const auto load = [&](const std::string& path) {
    std::optional<std::string> text = "callback not called";
    provider.LoadText(path, [&](std::optional<std::string> loaded) { text = std::move(loaded); });
    return text;
  };
  EXPECT_EQ(load("pics/a.png"), "stories/pics/a.png");
  EXPECT_EQ(load("empty"), "");
  for (const char* path : {"pics", "missing", "../secret"}) EXPECT_EQ(load(path), std::nullopt) << path;
  EXPECT_EQ(load((folder.path / "secret").native()), std::nullopt);

  EXPECT_EQ(provider.TryGetPath("pics/a.png"), (root / "pics/a.png").native());
  EXPECT_EQ(provider.TryGetPath("pics"), std::nullopt);
  EXPECT_THAT(provider.List("pics").value(), ElementsAre("/a.png", "/faces/b.png"));
  EXPECT_THAT(provider.List("pics/").value(), ElementsAre("a.png", "faces/b.png"));
  EXPECT_THAT(provider.List("").value(), UnorderedElementsAre("/empty", "/pics/a.png", "/pics/faces/b.png"));
  EXPECT_EQ(provider.List("missing"), std::nullopt);
  EXPECT_EQ(provider.List(".."), std::nullopt);
}

}  // namespace
}  // namespace Plotvane
