#include <fstream>
#include <iterator>

#include "Pixels.h"
#include "media/TextureLoader.h"
#include "skeletons/SkeletonMesh.h"
#include "skeletons/Tracks.h"
#include "skeletons/spine/SpineReader.h"

namespace Plotvane::Skeletons {
namespace {

using Testing::IsColor;
using Testing::Pixel;

std::string ReadFile(const std::string& name) {
  std::ifstream file(std::string(CHARACTERS "/") + name, std::ios::binary);
  return {std::istreambuf_iterator(file), {}};
}

/// The girl of the sample story, who has a bit of everything. A pixel is two of her units; she stands in the
/// middle of the lower edge.
class Ida : public testing::Test {
 protected:
  static constexpr int Width = 320, Height = 500;

  void SetUp() override {
    ASSERT_TRUE(window);
    auto atlas = ReadSpineAtlas(ReadFile("ida.atlas"));
    ASSERT_TRUE(atlas) << atlas.error().message;
    const std::string page = ReadFile("ida.png");
    const auto image = TextureLoader::Decode(AsBytes(page));
    ASSERT_TRUE(image);
    atlas->pages[0]->texture = window->GetGraphics().CreateTexture(*image);
    auto model = ReadSpineSkeleton(ReadFile("ida.json"), *atlas);
    ASSERT_TRUE(model) << model.error().message;
    ida.emplace(*model);
  }

  void Play(int track, const char* animation) {
    const Animation* found = ida->GetModel().FindAnimation(animation);
    ASSERT_TRUE(found) << animation;
    tracks.Play(track, *found, true);
  }

  Vec2 PlaceOf(const char* bone) const {
    const Affine& placed = ida->ToSkeleton(ida->GetModel().FindBone(bone));
    return {placed.x, placed.y};
  }

  /// The pixel in which a point of her lies.
  Pixel PixelAt(Vec2 point) {
    SkeletonMesh mesh;
    mesh.Add(*ida);
    {
      Painter painter(window->GetGraphics(), window->Screen(), Camera::Pixels(Width, Height));
      painter.Clear({0, 0, 0, 1});
      mesh.Draw(painter, SkeletonMaterials(window->GetGraphics().FindShader("Skeleton")),
                {0.5F, 0, 0, 0.5F, Width / 2, 0});
    }
    const Image shot = window->GetGraphics().ReadPixels(*window->Screen());
    return Testing::PixelAt(shot, static_cast<int>(Width / 2 + point.x / 2), static_cast<int>(point.y / 2));
  }

  Window* const window = Testing::SharedWindow(Width, Height);
  std::optional<Skeleton> ida;
  Tracks tracks;
};

constexpr Pixel Skin{164, 108, 77}, Eye{28, 20, 34}, Glass{255, 230, 171}, Lips{90, 42, 50};
/// Points of her face as it is drawn.
constexpr Vec2 LeftEye{-46, 763}, Mouth{-12, 713}, Chin{-12, 695};

TEST_F(Ida, StandsAsSheWasDrawn) {
  EXPECT_THAT(PixelAt(LeftEye), IsColor(Eye));
  EXPECT_THAT(PixelAt(Chin), IsColor(Skin));
  // Her hand holds the lantern 458 above the ground.
  EXPECT_NEAR(PlaceOf("lantern").x, 148, 0.1);
  EXPECT_NEAR(PlaceOf("lantern").y, 458, 0.1);
  EXPECT_THAT(PixelAt({138, 340}), IsColor(Glass));
}

TEST_F(Ida, BlinksAndTalksWhileSheBreathes) {
  Play(0, "idle");
  Play(1, "blink");
  Play(2, "talk");
  tracks.Advance(3.15F, *ida);
  EXPECT_THAT(PixelAt(LeftEye + Vec2{0, 3}), IsColor(Skin));
  // After 4 seconds the breath begins anew, and the chest is back.
  tracks.Advance(0.85F, *ida);
  EXPECT_NEAR(PlaceOf("chest").y, 550, 0.1);
  EXPECT_THAT(PixelAt(LeftEye), IsColor(Eye));
  EXPECT_THAT(PixelAt(Mouth), IsColor(Lips));
  tracks.Advance(2, *ida);
  EXPECT_NEAR(PlaceOf("chest").y, 554, 0.1);
}

TEST_F(Ida, WavesWithHerLantern) {
  Play(0, "wave");
  tracks.Advance(0.5F, *ida);
  EXPECT_NEAR(PlaceOf("lantern").x, 148 + 60, 0.1);
  EXPECT_NEAR(PlaceOf("lantern").y, 458 + 230, 0.1);
  // The arm is as long as ever.
  const Vec2 shoulder = PlaceOf("upper-arm"), elbow = PlaceOf("forearm"), hand = PlaceOf("lantern");
  EXPECT_NEAR(Length(elbow - shoulder), 120, 0.1);
  EXPECT_NEAR(Length(hand - elbow), 115, 0.1);
}

TEST_F(Ida, WearsTwoCoats) {
  const Vec2 cloak{-120, 300};
  const Pixel yellow = PixelAt(cloak);
  EXPECT_GT(yellow.r, yellow.b);
  ida->SetSkin(ida->GetModel().FindSkin("sea"));
  ida->ResetSlots();
  const Pixel blue = PixelAt(cloak);
  EXPECT_GT(blue.b, blue.r);
  EXPECT_THAT(PixelAt(Chin), IsColor(Skin));
}

}  // namespace
}  // namespace Plotvane::Skeletons
