#include <filesystem>

#include <gtest/gtest.h>

#include "FramesUntil.h"
#include "Pixels.h"
#include "media/TextureLoader.h"
#include "resources/FileSystemResourceProvider.h"

namespace Plotvane {
namespace {

class TextureLoaderTest : public testing::Test {
 protected:
  TexturePtr Load(const std::string& path) {
    TexturePtr result;
    bool done = false;
    TextureLoader::Load(media, path, [&](TexturePtr texture) {
      result = std::move(texture);
      done = true;
    });
    EXPECT_TRUE(FramesUntil(scheduler, [&] { return done; }));
    return result;
  }

  Window* const window = Testing::SharedWindow(64, 64);
  Scheduler scheduler;
  Workers workers{scheduler, 2};
  FileSystemResourceProvider provider{TEST_DATA};
  AudioMixer mixer;
  Media media{provider, scheduler, workers, mixer, &window->GetGraphics()};
};

TEST_F(TextureLoaderTest, EveryFormatLooksTheSame) {
  for (const auto& entry : std::filesystem::directory_iterator(TEST_DATA)) {
    const std::string name = entry.path().filename();
    const TexturePtr texture = Load(name);
    ASSERT_TRUE(texture) << name;
    EXPECT_EQ(texture->name, name);
    const auto expectColor = [&](Vec2 place, Color expected) {
      const Color color = window->GetGraphics().ReadTexel(texture, place);
      EXPECT_NEAR(color.r, expected.r, 0.04f) << name;
      EXPECT_NEAR(color.g, expected.g, 0.04f) << name;
      EXPECT_NEAR(color.b, expected.b, 0.04f) << name;
      EXPECT_NEAR(color.a, 1, 0.01f) << name;
    };
    expectColor({0.1f, 0.9f}, {1, 0, 0});
    expectColor({0.9f, 0.9f}, {0, 1, 0});
    expectColor({0.1f, 0.1f}, {0, 0, 1});
    expectColor({0.9f, 0.1f}, {1, 1, 0});
  }
  EXPECT_FALSE(Load("no such picture.png"));
}

TEST_F(TextureLoaderTest, OneDrawingContextWillDo) {
  window->GetGraphics().SetSharedContext(nullptr);
  EXPECT_TRUE(Load("rgba.png"));
  EXPECT_TRUE(Load("dxt1.dds"));
}

TEST_F(TextureLoaderTest, AHookLowersTheSize) {
  media.sizeHook = [](const std::string& name, int& width, int& height) {
    if (name == "rgba.png") width = 8, height = 0;
    if (name == "lossless.webp") width = 64;
  };
  const TexturePtr smaller = Load("rgba.png"), same = Load("lossless.webp");
  ASSERT_TRUE(smaller && same);
  EXPECT_EQ(smaller->Width(), 8);
  EXPECT_EQ(smaller->Height(), 1);
  EXPECT_EQ(smaller->name, "rgba.png");
  EXPECT_EQ(same->Width(), 32);
}

TEST(PictureSizesTest, APictureNeedsAsManyPixelsAsAreSeenOfIt) {
  struct Case {
    Vec2 shown;
    int sixteenths;
  };
  for (const auto& [shown, sixteenths] : {Case{{3000, 1280}, 16},
                                          {{6000, 2560}, 16},
                                          {{HUGE_VALF, HUGE_VALF}, 16},
                                          {{2250, 960}, 12},
                                          {{2362, 1008}, 13},
                                          {{2260, 960}, 13},
                                          {{750, 960}, 12},
                                          {{1, 1}, 4},
                                          {{0, 0}, 4}}) {
    EXPECT_EQ(SixteenthsFor(3000, 1280, shown), sixteenths) << shown.x << " x " << shown.y;
  }
}

TEST_F(TextureLoaderTest, APictureThatIsShownSmallTakesFewerPixelsUntilItGrows) {
  for (const std::string name : {"lossy.webp", "lossless.webp", "baseline.jpg"}) {
    media.pictureSizes.Expect(name, {1, 1});
    media.pictureSizes.Expect(name, {16, 8});
    TextureLoader loader(media);
    bool isLoaded = false;
    loader.Load({name}, [&] { isLoaded = true; });
    ASSERT_TRUE(FramesUntil(scheduler, [&] { return isLoaded; }));
    const TexturePtr texture = loader.value;
    ASSERT_TRUE(texture) << name;
    EXPECT_EQ(texture->PixelWidth(), 16) << name;
    EXPECT_EQ(texture->Width(), 32) << name;
    EXPECT_EQ(texture->Height(), 16) << name;
    EXPECT_GT(window->GetGraphics().ReadTexel(texture, {0.1f, 0.9f}).r, 0.9f) << name;

    const std::uint64_t content = texture->Content();
    media.pictureSizes.Show(texture, {16.5f, 8});
    media.pictureSizes.Show(texture, {24, 12});
    media.pictureSizes.Show(texture, {24, 12});
    ASSERT_TRUE(FramesUntil(scheduler, [&] { return texture->PixelWidth() > 16; })) << name;
    EXPECT_EQ(texture->PixelWidth(), 24) << name;
    EXPECT_EQ(texture->Width(), 32) << name;
    EXPECT_NE(texture->Content(), content) << name;
    EXPECT_GT(window->GetGraphics().ReadTexel(texture, {0.9f, 0.9f}).g, 0.9f) << name;
  }
}

TEST_F(TextureLoaderTest, PicturesShareTheMemoryThatTheyMayTake) {
  media.pictureMemory = MemoryBudget(2 * 32 * 16 * 4);
  TexturePtr first = Load("rgba.png"), second = Load("lossless.webp");
  EXPECT_TRUE(first && second);
  EXPECT_FALSE(Load("rgba.png"));
  first.reset();
  EXPECT_TRUE(Load("rgba.png"));

  // A smaller one gives the rest back.
  second.reset();
  media.sizeHook = [](const std::string&, int& width, int& height) { width = height = 16; };
  const TexturePtr a = Load("rgba.png"), b = Load("rgba.png"), c = Load("rgba.png");
  EXPECT_TRUE(a && b && c);
}

TEST_F(TextureLoaderTest, AResourceThatIsGoneIsNotCalledBack) {
  int loaded = 0;
  const auto count = [&] { ++loaded; };
  std::make_unique<TextureLoader>(media)->Load({"rgba.png"}, count);
  EXPECT_TRUE(Load("rgba.png"));
  EXPECT_EQ(loaded, 0);

  TextureLoader picture(media), missing(media);
  picture.Load({"rgba.png", "variant"}, count);
  missing.Load({"no such picture.png"}, count);
  EXPECT_TRUE(FramesUntil(scheduler, [&] { return loaded == 2; }));
  EXPECT_TRUE(picture.value);
  EXPECT_FALSE(missing.value);
}

}  // namespace
}  // namespace Plotvane
