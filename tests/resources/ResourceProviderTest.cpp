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

struct Named final : ResourceProvider {
  std::vector<std::string> names, asked;

  void LoadDataImplementation(const std::string& path, const BytesCallback& onLoaded) override {
    asked.push_back(path);
    onLoaded(Bytes{'o', 'k', 0});
  }
  std::optional<std::vector<std::string>> ListImplementation(const std::string&) override { return names; }
};

TEST(ResourceProvider, TextsOfAllEncodings) {
  for (const auto& [data, text] :
       std::vector<std::pair<std::string, std::string>>{{"Aж", "Aж"},
                                                        {"A\0\0"s, "A"},
                                                        {"\0\0"s, ""},
                                                        {"", ""},
                                                        {"\xEF\xBB\xBF"
                                                         "A\0"s,
                                                         "A"},
                                                        {"\xFF\xFE"
                                                         "A\0b\0"s,
                                                         "Ab"},
                                                        {"\xFF\xFE"
                                                         "A\0\0\0"s,
                                                         "A"},
                                                        {"\xFF\xFE"
                                                         "A\0\0"s,
                                                         "A"},
                                                        {"\xFE\xFF\0A\x04\x36"s, "Aж"},
                                                        {"\xFF\xFE\0\0A\0\0\0"s, "A"},
                                                        {"\xFF\xFE"
                                                         "A\0\x3D\xD8"s,
                                                         "A\uFFFD"},
                                                        {"a\xC3(", "a\uFFFD("}})
    EXPECT_EQ(ResourceProvider::DecodeText(AsBytes(data)), text) << testing::PrintToString(data);
}

TEST(ResourceProvider, TheInstalledOneServesEveryLoad) {
  InstalledProvider resources;
  std::optional<std::string> text = "none yet";
  const auto keep = [&](std::optional<std::string> loaded) { text = std::move(loaded); };
  resources.LoadText("a", keep);
  EXPECT_EQ(text, std::nullopt);
  EXPECT_EQ(resources.List(""), std::nullopt);

  const auto named = std::make_shared<Named>();
  named->names = {"b/c.png", "/d.png"};
  resources.provider = named;
  resources.LoadText("Dir\\A", keep);
  EXPECT_EQ(text, "ok");
  resources.LoadText("", keep);
  EXPECT_EQ(text, std::nullopt);
  EXPECT_THAT(named->asked, ElementsAre("Dir\\A"));
  EXPECT_THAT(resources.List("a").value(), ElementsAre("b/c.png", "/d.png"));
  EXPECT_THAT(resources.List("a", true).value(), ElementsAre("a/b/c.png", "/d.png"));
}

TEST(FileSystemResourceProvider, ServesOneFolderAndNothingAround) {
  const TemporaryFolder folder;
  const std::filesystem::path root = folder.path / "stories";
  for (const char* name : {"stories/pics/a.png", "stories/pics/faces/b.png", "stories/empty", "secret"})
    ASSERT_FALSE(Files::Write(folder.path / name, AsBytes(name == "stories/empty"s ? "" : name)));
  FileSystemResourceProvider provider(root);

  const auto load = [&](const std::string& path) {
    std::optional<std::string> text = "no answer";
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
