#include <map>

#include "Pixels.h"
#include "RunFramesUntil.h"
#include "skeletons/dragonbones/DragonbonesLoader.h"

namespace Plotvane::Skeletons::Dragonbones {
namespace {

using testing::ElementsAre;
using testing::IsEmpty;
using testing::UnorderedElementsAre;

struct Files : ResourceProvider {
  std::map<std::string, std::string> contents;
  std::vector<std::string> loaded;

 protected:
  void LoadDataImplementation(const std::string& path, const BytesCallback& onLoaded) override {
    loaded.push_back(path);
    const auto file = contents.find(path);
    if (file == contents.end()) return onLoaded(std::nullopt);
    onLoaded(Bytes(file->second.begin(), file->second.end()));
  }
};

class DragonbonesLoaderTest : public testing::Test {
 protected:
  DragonbonesLoaderTest() {
    files->contents = {
        {"a/hero_ske.json", R"({"armature": [{"name": "hero", "bone": [{"name": "root"}],
            "slot": [{"name": "body", "parent": "root"}],
            "skin": [{"slot": [{"name": "body", "display": [{"name": "coat"}]}]}]}]})"},
        {"a/hero_tex.json",
         R"({"imagePath": "hero.webp", "SubTexture": [{"name": "coat", "width": 1, "height": 1}]})"},
        {"b.json", R"({"imagePath": "img/b.webp", "SubTexture": []})"},
        {"nameless.json", R"({"SubTexture": []})"}};
    provider.provider = files;
  }

  /// What was read for it, in any order. `coat` is the texture that the hero wears.
  std::vector<std::string> Load(const KeyParts& key, TexturePtr* coat = nullptr) {
    files->loaded.clear();
    DragonbonesLoader loader(media, shelf);
    bool done = false;
    loader.Load(key, [&] { done = true; });
    EXPECT_TRUE(RunFramesUntil(scheduler, [&] { return done; }));
    wasLoaded = loader.value != nullptr;
    if (coat && loader.value) {
      const Displays& displays = loader.value->DisplaysOf(*loader.value->File().armatures.front());
      *coat = displays[0][0] ? displays[0][0]->page->texture : nullptr;
    }
    return files->loaded;
  }

  Window* const window = Testing::SharedWindow(64, 64);
  Scheduler scheduler;
  Workers workers{scheduler, 2};
  std::shared_ptr<Files> files = std::make_shared<Files>();
  InstalledProvider provider;
  AudioMixer mixer;
  Media media{provider, scheduler, workers, mixer, &window->GetGraphics()};
  std::shared_ptr<ParsedFileCache> shelf = std::make_shared<ParsedFileCache>();
  bool wasLoaded = false;
};

TEST_F(DragonbonesLoaderTest, AtlasesAreNamedOrFoundBesideTheSkeleton) {
  TexturePtr coat;
  EXPECT_THAT(Load({"a/hero_ske.json", "", "b.json"}, &coat),
              ElementsAre("a/hero_ske.json", "a/hero_tex.json", "a/hero.png"));
  // The picture is missing, so something transparent stands for it.
  ASSERT_TRUE(coat);
  EXPECT_EQ(window->GetGraphics().ReadTexel(coat, {0.5F, 0.5F}).a, 0);

  EXPECT_THAT(Load({"a/hero_ske.json", "b.json", "nameless.json", "missing.json"}, &coat),
              UnorderedElementsAre("b.json", "nameless.json", "missing.json", "img/b.webp"));
  EXPECT_TRUE(wasLoaded);
  EXPECT_FALSE(coat);

  EXPECT_THAT(Load({"hero.json"}), IsEmpty());
  EXPECT_FALSE(wasLoaded);
  EXPECT_THAT(Load({"missing_ske.json"}), ElementsAre("missing_ske.json"));
  EXPECT_FALSE(wasLoaded);
}

TEST_F(DragonbonesLoaderTest, FilesAreReadAgainWhenTheyComeFromElsewhere) {
  Load({"a/hero_ske.json"});
  EXPECT_THAT(Load({"a/hero_ske.json"}), ElementsAre("a/hero.png"));
  const auto elsewhere = std::make_shared<Files>();
  elsewhere->contents = files->contents;
  provider.provider = files = elsewhere;
  EXPECT_THAT(Load({"a/hero_ske.json"}), ElementsAre("a/hero_ske.json", "a/hero_tex.json", "a/hero.png"));
}

TEST(DragonbonesImagePathTest, FollowsTheAtlas) {
  for (const auto& [atlas, image, expected] : std::initializer_list<std::array<const char*, 3>>{
           {"chars/hero/hero_tex.json", "hero_tex.webp", "chars/hero/hero_tex.png"},
           {"chars/hero/hero_tex.json", "img/hero.png", "chars/hero/img/hero.png"},
           {"hero_tex.json", "hero_tex.png", "hero_tex.png"},
           {"pack/Resources/hero/hero_tex.json", "hero_tex.png", "hero/hero_tex.png"},
           {"old.set/hero_tex.json", "hero", "old.png"}}) {
    EXPECT_EQ(DragonbonesLoader::ImagePath(atlas, image), expected);
  }
}

}  // namespace
}  // namespace Plotvane::Skeletons::Dragonbones
