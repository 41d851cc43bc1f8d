#include "Pixels.h"
#include "skeletons/SkeletonMesh.h"
#include "skeletons/Tracks.h"
#include "skeletons/TransformPoints.h"
#include "skeletons/spine/SpineReader.h"

namespace Plotvane::Skeletons {
namespace {

using testing::HasSubstr;
using Testing::IsColor;
using Testing::Pixel;

constexpr Pixel Black{0, 0, 0}, White{255, 255, 255}, Red{255, 0, 0}, Green{0, 255, 0}, Blue{0, 0, 255};

/// An atlas for an image with five squares of 10 x 10 pixels side by side.
constexpr std::string_view ColorSquares = R"(
colors.png
size: 50, 10
red
bounds: 0, 0, 10, 10
green
bounds: 10, 0, 10, 10
blue
bounds: 20, 0, 10, 10
white
bounds: 30, 0, 10, 10
grey
bounds: 40, 0, 10, 10
)";

TEST(SpineAtlas, ReadsRotatedAndTrimmedRegions) {
  const auto atlas = ReadSpineAtlas(
      "hero.png\r\nsize: 256, 128\r\nfilter: MipMapLinearLinear, Linear\r\npma: true\r\n"
      "arm\r\n  bounds:2,21,103,81\r\n  offsets: 3, 15, 120, 100\r\n  rotate: 90\r\n\r\n"
      "hero2.png\nsize: 64, 64\nold\n rotate: false\n xy: 8, 16\n size: 32, 16\n orig: 32, 16\n offset: 0, "
      "0\n");
  ASSERT_TRUE(atlas) << atlas.error().message;
  ASSERT_EQ(atlas->pages.size(), 2U);
  EXPECT_EQ(atlas->pages[0]->name, "hero");
  EXPECT_TRUE(atlas->pages[0]->isPremultiplied);
  EXPECT_EQ(atlas->pages[0]->filter, FilterMode::Bilinear);
  EXPECT_EQ(atlas->pages[1]->filter, FilterMode::Nearest);
  EXPECT_TRUE(atlas->pages[0]->hasMipmaps);
  EXPECT_FALSE(atlas->pages[1]->hasMipmaps);
  // The atlas contains the image of 120 x 100 pixels without its margins of 3 pixels at the left and 4 at the
  // top.
  const auto& arm = atlas->regions.at("arm");
  const Vec2 upperLeft = arm.toPage.Apply({3 / 120.0F, 4 / 100.0F});
  EXPECT_NEAR(upperLeft.x * 256, 2, 0.01);
  EXPECT_NEAR((1 - upperLeft.y) * 128, 124, 0.01);
  EXPECT_NEAR(arm.lowerRight.x * 120, 106, 0.01);
  EXPECT_NEAR(arm.lowerRight.y * 100, 85, 0.01);
  const Vec2 lowerRight = atlas->regions.at("old").toPage.Apply({1, 1});
  EXPECT_NEAR(lowerRight.x * 64, 40, 0.01);
  EXPECT_NEAR((1 - lowerRight.y) * 64, 32, 0.01);
}

TEST(SpineAtlas, RejectsInvalidFiles) {
  for (const char* text : {"", "hero.png  \nsize: 8,8\n", "parts/hero.png\nsize: 8,8\n",
                           "hero.webp\nsize: 8,8\n", "hero.png\narm\nbounds: 0,0,4,4\n"}) {
    EXPECT_FALSE(ReadSpineAtlas(text)) << text;
  }
}

/// Draws skeletons whose images are plain colors. One unit is one pixel.
class SpineDrawing : public testing::Test {
 protected:
  static constexpr int Width = 100, Height = 50;

  void SetUp() override {
    ASSERT_TRUE(window);
    auto read = ReadSpineAtlas(ColorSquares);
    ASSERT_TRUE(read) << read.error().message;
    atlas = std::move(*read);
    atlas.pages[0]->texture = window->GetGraphics().CreateTexture(MakeColorSquares());
  }

  /// The image that belongs to `ColorSquares`.
  static Image MakeColorSquares() {
    constexpr int Width = 50, Height = 10, SquareSize = 10;
    constexpr std::uint8_t colors[][4] = {
        {255, 0, 0, 255}, {0, 255, 0, 255}, {0, 0, 255, 255}, {255, 255, 255, 255}, {128, 128, 128, 255}};
    Image image{.width = Width, .height = Height};
    for (int i = 0; i < Width * Height; ++i) {
      const auto& color = colors[i % Width / SquareSize];
      image.pixels.insert(image.pixels.end(), std::begin(color), std::end(color));
    }
    return image;
  }

  void ReadSkeleton(const std::string& json) {
    auto model = ReadSpineSkeleton(json, atlas);
    ASSERT_TRUE(model) << model.error().message;
    skeleton.emplace(*model);
  }

  void ShowAnimation(const std::string& name, float time) {
    const Animation* animation = skeleton->GetModel().FindAnimation(name);
    ASSERT_TRUE(animation);
    skeleton->ResetPose();
    animation->Apply(time, skeleton->GetSkinAttachments(), skeleton->pose);
    skeleton->Update();
  }

  /// Draws the skeleton and compares pixels, which are given as x, y, color.
  void ExpectPixels(const std::vector<std::tuple<int, int, Pixel>>& expected) {
    SkeletonMesh mesh;
    mesh.Add(*skeleton);
    {
      Painter painter(window->GetGraphics(), window->BackBuffer(), Camera::PixelSpace(Width, Height));
      painter.Clear({0, 0, 0, 1});
      mesh.Draw(painter, SkeletonMaterials(window->GetGraphics().FindShader("Skeleton")), {});
    }
    const Image screenshot = window->GetGraphics().ReadPixels(*window->BackBuffer());
    for (const auto& [x, y, color] : expected)
      EXPECT_THAT(Testing::PixelAt(screenshot, x, y), IsColor(color)) << "at " << x << ", " << y;
  }

  Window* const window = Testing::SharedWindow(Width, Height);
  SpineAtlas atlas;
  std::optional<Skeleton> skeleton;
};

TEST_F(SpineDrawing, AppliesColorsBlendModesAndClipping) {
  ReadSkeleton(R"({"bones": [{"name": "root"}], "slots": [
    {"name": "floor", "bone": "root", "attachment": "grey"},
    {"name": "light", "bone": "root", "attachment": "red", "blend": "additive"},
    {"name": "shade", "bone": "root", "attachment": "red", "blend": "multiply"},
    {"name": "glow", "bone": "root", "attachment": "red", "blend": "screen"},
    {"name": "paint", "bone": "root", "attachment": "grey", "color": "00ff00ff", "dark": "0000ff"},
    {"name": "glass", "bone": "root", "attachment": "white", "color": "ffffff80"},
    {"name": "hole", "bone": "root", "attachment": "hole"},
    {"name": "cut", "bone": "root", "attachment": "blue"},
    {"name": "uncut", "bone": "root", "attachment": "green"}],
   "skins": [{"name": "default", "attachments": {
    "floor": {"grey": {"x": 50, "y": 10, "width": 100, "height": 20}},
    "light": {"red": {"x": 5, "y": 5, "width": 10, "height": 10}},
    "shade": {"red": {"x": 15, "y": 5, "width": 10, "height": 10}},
    "glow": {"red": {"x": 25, "y": 5, "width": 10, "height": 10}},
    "paint": {"grey": {"x": 35, "y": 5, "width": 10, "height": 10}},
    "glass": {"white": {"x": 45, "y": 5, "width": 10, "height": 10}},
    "hole": {"hole": {"type": "clipping", "end": "cut", "vertexCount": 3, "vertices": [60, 20, 80, 20, 60, 40]}},
    "cut": {"blue": {"x": 70, "y": 30, "width": 20, "height": 20}},
    "uncut": {"green": {"x": 90, "y": 30, "width": 10, "height": 20, "scaleX": 0.5, "rotation": 90}}}}]})");
  ExpectPixels({{5, 15, {128, 128, 128}},
                {5, 5, {255, 128, 128}},
                {15, 5, {128, 0, 0}},
                {25, 5, {255, 128, 128}},
                {35, 5, {0, 128, 127}},
                {45, 5, {192, 192, 192}},
                {63, 25, Blue},
                {62, 36, Blue},
                {78, 38, Black},
                {82, 28, Green},
                {98, 31, Green},
                {90, 36, Black}});
}

TEST_F(SpineDrawing, AnimatesBonesSlotsMeshesAndDrawOrder) {
  ReadSkeleton(R"({"bones": [{"name": "root"}, {"name": "a", "parent": "root", "x": 10, "y": 10}],
   "slots": [{"name": "back", "bone": "a", "attachment": "red"}, {"name": "front", "bone": "a", "attachment": "net"}],
   "skins": [{"name": "default", "attachments": {
     "back": {"red": {"width": 20, "height": 20}, "blue": {"width": 20, "height": 20}},
     "front": {"net": {"type": "mesh", "path": "green", "uvs": [0, 0, 1, 0, 1, 1, 0, 1], "triangles": [0, 1, 2, 2, 3, 0],
               "vertices": [0, 10, 10, 10, 10, -10, 0, -10]}}}},
    {"name": "snow", "attachments": {
     "front": {"net": {"type": "linkedmesh", "path": "white", "parent": "net"}}}}],
   "animations": {"all": {
     "bones": {"a": {"translate": [{}, {"time": 1, "x": 40}], "scale": [{"curve": "stepped"}, {"time": 1, "y": 0.5}]}},
     "slots": {"back": {"attachment": [{"time": 0.5, "name": "blue"}, {"time": 1.5, "name": null}],
                        "rgba": [{"color": "ffffffff"}, {"time": 2, "color": "ffffff00"}]}},
     "deform": {"default": {"front": {"net": [{"offset": 3, "vertices": [0]}, {"time": 1, "offset": 2, "vertices": [20]}]}}},
     "drawOrder": [{"time": 1, "offsets": [{"slot": "back", "offset": 1}]}, {"time": 1.2}]}}})");
  ExpectPixels({{5, 10, Red}, {15, 10, Green}, {25, 10, Black}});
  // Halfway between the keys, the bone has moved by 20 and the upper right corner of the mesh by another 10.
  ShowAnimation("all", 0.5F);
  ExpectPixels({{25, 10, {0, 0, 191}}, {35, 10, Green}, {45, 19, Green}, {45, 5, Black}, {15, 10, Black}});
  ShowAnimation("all", 1);
  ExpectPixels({{45, 10, {0, 0, 128}}, {55, 10, {0, 128, 128}}, {65, 14, Green}, {55, 17, Black}});
  ShowAnimation("all", 1.5F);
  ExpectPixels({{45, 10, Black}, {55, 10, Green}});
  skeleton->SetSkin(skeleton->GetModel().FindSkin("snow"));
  ShowAnimation("all", 1);
  ExpectPixels({{65, 14, White}});
}

TEST(SpineReader, EvaluatesVertexWeightsAndBezierCurves) {
  const auto model = ReadSpineSkeleton(R"({"bones": [
      {"name": "root", "x": 10, "y": 20, "rotation": 90}, {"name": "arm", "parent": "root", "x": 30, "rotation": -30, "scaleX": 2}],
    "slots": [{"name": "s", "bone": "root", "attachment": "clip"}],
    "skins": [{"name": "default", "attachments": {"s": {"clip": {"type": "clipping", "vertexCount": 3,
      "vertices": [2, 0, 10, 0, 0.25, 1, 5, 0, 0.75,  1, 0, 0, 0, 1,  1, 1, 0, 0, 1]}}}}],
    "animations": {"turn": {"bones": {"root": {"rotate": [{"curve": [0.25, 0, 0.75, 90]}, {"time": 1, "value": 90}]}}}}})",
                                       {});
  ASSERT_TRUE(model) << model.error().message;
  Skeleton skeleton(*model);
  std::vector<Vec2> points;
  TransformPoints(*skeleton.pose.slots[0].attachment->shape, {}, skeleton.BoneTransforms(),
                  [&](Vec2 point) { points.push_back(point); });
  EXPECT_NEAR(points[0].x, 13.75, 0.01);
  EXPECT_NEAR(points[0].y, 51.495, 0.01);
  (*model)->animations[0].Apply(0.25F, skeleton.GetSkinAttachments(), skeleton.pose);
  EXPECT_NEAR(skeleton.pose.bones[0].rotation, 90 + 16.41, 0.01);
}

TEST(SpineReader, LinksMeshToParentThatIsDefinedLater) {
  const auto atlas = ReadSpineAtlas(ColorSquares);
  const auto model = ReadSpineSkeleton(R"({"bones": [{"name": "root"}],
    "slots": [{"name": "eyes", "bone": "root", "attachment": "closed"}],
    "skins": [{"name": "default", "attachments": {"eyes": {
      "closed": {"type": "linkedmesh", "path": "red", "parent": "open"},
      "open": {"type": "mesh", "path": "green", "uvs": [0, 0, 1, 0, 1, 1], "triangles": [0, 1, 2],
               "vertices": [0, 10, 10, 10, 10, -10]}}}}]})",
                                       *atlas);
  ASSERT_TRUE(model) << model.error().message;
  EXPECT_EQ(Skeleton(*model).pose.slots[0].attachment->shape->VertexCount(), 3U);
}

TEST(SpineReader, AcceptsOldAndNewKeyForPathPosition) {
  for (const char* name : {"position", "value"}) {
    const auto model = ReadSpineSkeleton(
        R"({"bones": [{"name": "root"}, {"name": "car", "length": 10}], "slots": [{"name": "road", "bone": "root"}],
      "path": [{"name": "drive", "bones": ["car"], "target": "road"}],
      "animations": {"go": {"path": {"drive": {"position": [{}, {"time": 1, ")" +
            std::string(name) + R"(": 1}]}}}}})",
        {});
    ASSERT_TRUE(model) << model.error().message;
    Skeleton skeleton(*model);
    (*model)->animations[0].Apply(0.5F, skeleton.GetSkinAttachments(), skeleton.pose);
    EXPECT_FLOAT_EQ(skeleton.pose.constraints[0].position, 0.5F) << name;
  }
}

TEST(SpineReader, ReportsWhyFileIsInvalid) {
  const auto skeleton = [](const std::string& rest) {
    return R"({"bones": [{"name": "a"}, {"name": "b", "parent": "a"}], "slots": [{"name": "s", "bone": "a"}])" +
           rest + "}";
  };
  const auto attachment = [&](const std::string& members) {
    return skeleton(R"(, "skins": [{"name": "default", "attachments": {"s": {"x": {)" + members + "}}}}]");
  };
  const auto animation = [&](const std::string& members) {
    return skeleton(R"(, "animations": {"walk": {)" + members + "}}");
  };
  const auto atlas = ReadSpineAtlas(ColorSquares);
  const std::pair<std::string, const char*> cases[] = {
      {"", "parse error"},
      {"[]", "not a JSON object"},
      {"{}", "no bones"},
      {R"({"bones": [{"name": "a", "parent": "b"}, {"name": "b", "parent": "a"}]})", "\"b\""},
      {R"({"bones": [{"name": "a", "x": 1e300}]})", "number"},
      {skeleton(R"(, "ik": [{"name": "i", "bones": ["a"], "target": "gone"}])"), "\"gone\""},
      {skeleton(R"(, "ik": [{"name": "i", "bones": [], "target": "a"}])"), "1 or 2 bones"},
      {attachment(R"("path": "gone")"), "no image \"gone\""},
      {attachment(
           R"("type": "mesh", "path": "red", "uvs": [0, 0, 0, 0, 0, 0], "vertices": [0, 0, 0, 0, 0, 0], "triangles": [0, 1, 3])"),
       "triangles"},
      {attachment(
           R"("type": "mesh", "path": "red", "uvs": [0, 0], "vertices": [1, 7, 0, 0, 1], "triangles": [])"),
       "bone"},
      {attachment(
           R"("type": "mesh", "path": "red", "uvs": [0, 0], "vertices": [9, 0, 0, 0, 1], "triangles": [])"),
       "too few"},
      {attachment(R"("type": "linkedmesh", "path": "red", "parent": "x")"), "linked"},
      {attachment(R"("type": "clipping", "vertexCount": 1, "vertices": [0, 0])"), "clipping polygon"},
      {attachment(R"("type": "path", "vertexCount": 3, "vertices": [0, 0, 0, 0, 0, 0])"), "path"},
      {animation(R"("bones": {"gone": {}})"), "\"gone\""},
      {animation(R"("bones": {"a": {"rotate": [{"time": 1}, {"time": 0}]}})"), "order"},
      {animation(R"("drawOrder": [{"offsets": [{"slot": "s", "offset": 1}]}])"), "draw order"},
  };
  for (const auto& [json, reason] : cases) {
    const auto model = ReadSpineSkeleton(json, *atlas);
    ASSERT_FALSE(model) << json;
    EXPECT_THAT(model.error().message, HasSubstr(reason)) << json;
  }
}

class TracksTest : public testing::Test {
 protected:
  void SetUp() override {
    const auto model = ReadSpineSkeleton(R"({"bones": [{"name": "a"}], "animations": {
      "walk": {"bones": {"a": {"translate": [{}, {"time": 2, "x": 20, "y": 20}]}}},
      "stand": {"bones": {"a": {"translatex": [{"value": 100}]}}},
      "lean": {"bones": {"a": {"rotate": [{"value": 350}]}}}}})",
                                         {});
    ASSERT_TRUE(model) << model.error().message;
    skeleton.emplace(*model);
  }

  TrackEntry& Play(int track, const char* animation, bool isLooping) {
    return tracks.Play(track, *skeleton->GetModel().FindAnimation(animation), isLooping);
  }

  const BonePose& AdvanceBone(float seconds) {
    tracks.Advance(seconds, *skeleton);
    return skeleton->pose.bones[0];
  }

  std::optional<Skeleton> skeleton;
  Tracks tracks;
};

TEST_F(TracksTest, HigherTracksOverrideOnlyPropertiesTheyAnimate) {
  Play(0, "walk", true);
  EXPECT_FLOAT_EQ(AdvanceBone(2.5F).x, 5) << "the animation of 2 seconds should have started again";
  Play(1, "stand", false);
  const BonePose& bone = AdvanceBone(0.5F);
  EXPECT_FLOAT_EQ(bone.x, 100);
  EXPECT_FLOAT_EQ(bone.y, 10) << "only x is animated by the higher track";
}

TEST_F(TracksTest, CrossfadesBetweenAnimations) {
  Play(0, "walk", true);
  Play(1, "stand", false);
  AdvanceBone(3);
  Play(0, "lean", false).mixDuration = 1;
  const BonePose& bone = AdvanceBone(0.5F);
  EXPECT_FLOAT_EQ(bone.y, 15.0F / 2);
  EXPECT_FLOAT_EQ(bone.rotation, -5) << "the bone should rotate in the shorter direction";
  AdvanceBone(0.6F);
  EXPECT_FLOAT_EQ(bone.y, 0) << "the transition should be over";
  EXPECT_FLOAT_EQ(bone.x, 100);
}

TEST_F(TracksTest, SkeletonKeepsPoseAfterClear) {
  Play(0, "stand", false);
  AdvanceBone(1);
  tracks.Clear();
  EXPECT_FLOAT_EQ(AdvanceBone(1).x, 100);
}

TEST_F(TracksTest, HoldsLastPoseAfterAnimationEnds) {
  Play(0, "walk", false).timeScale = 0;
  tracks.Find(0)->time = 5;
  EXPECT_FLOAT_EQ(AdvanceBone(1).x, 20);
}

}  // namespace
}  // namespace Plotvane::Skeletons
