#include <map>

#include "Pixels.h"
#include "RunFramesUntil.h"
#include "skeletons/dragonbones/DragonbonesLoader.h"

namespace Plotvane::Skeletons::Dragonbones {
namespace {

using testing::ElementsAre;
using testing::IsEmpty;
using testing::UnorderedElementsAre;

/// Provides files from memory and records which ones are loaded.
struct FakeProvider : ResourceProvider {
  /// By path.
  std::map<std::string, std::string> files;
  std::vector<std::string> loadedPaths;

 protected:
  void LoadDataImplementation(const std::string& path, const BytesCallback& onLoaded) override {
    loadedPaths.push_back(path);
    const auto file = files.find(path);
    if (file == files.end()) return onLoaded(std::nullopt);
    onLoaded(Bytes(file->second.begin(), file->second.end()));
  }
};

class DragonbonesLoaderTest : public testing::Test {
 protected:
  DragonbonesLoaderTest() {
    fakeProvider->files = {
        {"a/hero_ske.json", R"({"armature": [{"name": "hero", "bone": [{"name": "root"}],
            "slot": [{"name": "body", "parent": "root"}],
            "skin": [{"slot": [{"name": "body", "display": [{"name": "coat"}]}]}]}]})"},
        {"a/hero_tex.json",
         R"({"imagePath": "hero.webp", "SubTexture": [{"name": "coat", "width": 1, "height": 1}]})"},
        {"b.json", R"({"imagePath": "img/b.webp", "SubTexture": []})"},
        {"no-image.json", R"({"SubTexture": []})"}};
    provider.provider = fakeProvider;
  }

  struct LoadResult {
    /// Null if loading failed.
    std::shared_ptr<const DragonBonesData> data;
    /// Files that were loaded from the provider, in any order.
    std::vector<std::string> loadedPaths;

    /// Texture of the hero's coat; null if no atlas contains its image.
    TexturePtr CoatTexture() const {
      const AttachmentPtr coat = data->GetAttachmentsBySlot(*data->File().firstArmature)[0][0];
      return coat ? coat->page->texture : nullptr;
    }
  };

  LoadResult Load(const ResourceKey& key) {
    fakeProvider->loadedPaths.clear();
    DragonbonesLoader loader(media, cache);
    bool isDone = false;
    loader.Load(key, [&] { isDone = true; });
    EXPECT_TRUE(RunFramesUntil(scheduler, [&] { return isDone; }));
    return {loader.value, fakeProvider->loadedPaths};
  }

  Window* const window = Testing::SharedWindow(64, 64);
  Scheduler scheduler;
  Workers workers{scheduler, 2};
  std::shared_ptr<FakeProvider> fakeProvider = std::make_shared<FakeProvider>();
  ForwardingResourceProvider provider;
  AudioMixer mixer;
  Media media{provider, scheduler, workers, mixer, &window->GetGraphics()};
  std::shared_ptr<ParsedFileCache> cache = std::make_shared<ParsedFileCache>();
};

TEST_F(DragonbonesLoaderTest, FindsAtlasNextToSkeletonIfFirstAtlasPathIsEmpty) {
  const LoadResult result = Load({"a/hero_ske.json", "", "b.json"});
  EXPECT_THAT(result.loadedPaths, ElementsAre("a/hero_ske.json", "a/hero_tex.json", "a/hero.png"));
  ASSERT_TRUE(result.data);
  const TexturePtr coat = result.CoatTexture();
  ASSERT_TRUE(coat) << "a transparent texture replaces the missing image";
  EXPECT_EQ(window->GetGraphics().ReadTexel(coat, {0.5F, 0.5F}).a, 0);
}

TEST_F(DragonbonesLoaderTest, LoadsListedAtlasesAndIgnoresInvalidOnes) {
  const LoadResult result = Load({"a/hero_ske.json", "b.json", "no-image.json", "missing.json"});
  EXPECT_THAT(result.loadedPaths, UnorderedElementsAre("a/hero_ske.json", "b.json", "no-image.json",
                                                       "missing.json", "img/b.webp"));
  ASSERT_TRUE(result.data);
  EXPECT_FALSE(result.CoatTexture()) << "none of the atlases contains the coat";
}

TEST_F(DragonbonesLoaderTest, FailsWithoutSkeletonFile) {
  const LoadResult wrongSuffix = Load({"hero.json"});
  EXPECT_THAT(wrongSuffix.loadedPaths, IsEmpty()) << "the path of the atlas can't be derived";
  EXPECT_FALSE(wrongSuffix.data);
  const LoadResult missingFile = Load({"missing_ske.json"});
  EXPECT_THAT(missingFile.loadedPaths, ElementsAre("missing_ske.json"));
  EXPECT_FALSE(missingFile.data);
}

TEST_F(DragonbonesLoaderTest, CachesParsedFilesUntilProviderChanges) {
  Load({"a/hero_ske.json"});
  EXPECT_THAT(Load({"a/hero_ske.json"}).loadedPaths, ElementsAre("a/hero.png"));
  const auto newProvider = std::make_shared<FakeProvider>();
  newProvider->files = fakeProvider->files;
  provider.provider = fakeProvider = newProvider;
  EXPECT_THAT(Load({"a/hero_ske.json"}).loadedPaths,
              ElementsAre("a/hero_ske.json", "a/hero_tex.json", "a/hero.png"));
}

TEST(DragonbonesImagePathTest, IsRelativeToAtlasAndHasPngExtension) {
  struct Case {
    const char *atlasPath, *imageName, *expectedPath;
  };
  for (const auto& [atlasPath, imageName, expectedPath] :
       {Case{"chars/hero/hero_tex.json", "hero_tex.webp", "chars/hero/hero_tex.png"},
        {"chars/hero/hero_tex.json", "img/hero.png", "chars/hero/img/hero.png"},
        {"hero_tex.json", "hero_tex.png", "hero_tex.png"},
        {"pack/Resources/hero/hero_tex.json", "hero_tex.png", "hero/hero_tex.png"},
        {"old.set/hero_tex.json", "hero", "old.png"}}) {
    EXPECT_EQ(DragonbonesLoader::ImagePath(atlasPath, imageName), expectedPath);
  }
}

}  // namespace
}  // namespace Plotvane::Skeletons::Dragonbones
