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

/// Draws Ida, a character of the sample story that uses most features of the format. She stands in the middle
/// of the lower edge, at half her size.
class SampleCharacterIdaTest : public testing::Test {
 protected:
  static constexpr int Width = 320, Height = 500;
  static constexpr float Scale = 0.5F;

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

  void PlayLooping(int track, const char* name) {
    const Animation* animation = ida->GetModel().FindAnimation(name);
    ASSERT_TRUE(animation) << name;
    tracks.Play(track, *animation, true);
  }

  Vec2 PositionOf(const char* bone) const {
    const Affine& transform = ida->BoneToSkeleton(ida->GetModel().FindBone(bone));
    return {transform.x, transform.y};
  }

  /// Draws the character and returns the color at a point in the coordinates of the skeleton.
  Pixel ColorAt(Vec2 point) {
    SkeletonMesh mesh;
    mesh.Add(*ida);
    {
      Painter painter(window->GetGraphics(), window->BackBuffer(), Camera::PixelSpace(Width, Height));
      painter.Clear({0, 0, 0, 1});
      mesh.Draw(painter, SkeletonMaterials(window->GetGraphics().FindShader("Skeleton")),
                {Scale, 0, 0, Scale, Width / 2, 0});
    }
    const Image screenshot = window->GetGraphics().ReadPixels(*window->BackBuffer());
    return Testing::PixelAt(screenshot, static_cast<int>(Width / 2 + point.x * Scale),
                            static_cast<int>(point.y * Scale));
  }

  Window* const window = Testing::SharedWindow(Width, Height);
  std::optional<Skeleton> ida;
  Tracks tracks;
};

constexpr Pixel SkinColor{164, 108, 77}, EyeColor{28, 20, 34}, LanternColor{255, 230, 171},
    LipColor{90, 42, 50};
// Points of the face in the setup pose.
constexpr Vec2 LeftEye{-46, 763}, Mouth{-12, 713}, Chin{-12, 695};

TEST_F(SampleCharacterIdaTest, ShowsSetupPoseBeforeFirstAnimation) {
  EXPECT_THAT(ColorAt(LeftEye), IsColor(EyeColor));
  EXPECT_THAT(ColorAt(Chin), IsColor(SkinColor));
  EXPECT_NEAR(PositionOf("lantern").x, 148, 0.1);
  EXPECT_NEAR(PositionOf("lantern").y, 458, 0.1);
  EXPECT_THAT(ColorAt({138, 340}), IsColor(LanternColor));
}

TEST_F(SampleCharacterIdaTest, PlaysSeveralAnimationsAtTheSameTime) {
  PlayLooping(0, "idle");
  PlayLooping(1, "blink");
  PlayLooping(2, "talk");
  tracks.Advance(3.15F, *ida);
  EXPECT_THAT(ColorAt(LeftEye + Vec2{0, 3}), IsColor(SkinColor)) << "the eyes should be closed";
  // "idle" moves the chest up and down within 4 seconds.
  tracks.Advance(0.85F, *ida);
  EXPECT_NEAR(PositionOf("chest").y, 550, 0.1);
  EXPECT_THAT(ColorAt(LeftEye), IsColor(EyeColor));
  EXPECT_THAT(ColorAt(Mouth), IsColor(LipColor));
  tracks.Advance(2, *ida);
  EXPECT_NEAR(PositionOf("chest").y, 554, 0.1);
}

TEST_F(SampleCharacterIdaTest, IkConstraintMovesArmToLantern) {
  PlayLooping(0, "wave");
  tracks.Advance(0.5F, *ida);
  EXPECT_NEAR(PositionOf("lantern").x, 148 + 60, 0.1);
  EXPECT_NEAR(PositionOf("lantern").y, 458 + 230, 0.1);
  const Vec2 shoulder = PositionOf("upper-arm"), elbow = PositionOf("forearm"), hand = PositionOf("lantern");
  EXPECT_NEAR(Length(elbow - shoulder), 120, 0.1) << "the arm should keep its length";
  EXPECT_NEAR(Length(hand - elbow), 115, 0.1) << "the arm should keep its length";
}

TEST_F(SampleCharacterIdaTest, SkinChangesColorOfCoat) {
  constexpr Vec2 coat{-120, 300};
  const Pixel yellow = ColorAt(coat);
  EXPECT_GT(yellow.r, yellow.b);
  ida->SetSkin(ida->GetModel().FindSkin("sea"));
  ida->ResetSlots();
  const Pixel blue = ColorAt(coat);
  EXPECT_GT(blue.b, blue.r);
  EXPECT_THAT(ColorAt(Chin), IsColor(SkinColor)) << "the rest should come from the default skin";
}

}  // namespace
}  // namespace Plotvane::Skeletons
