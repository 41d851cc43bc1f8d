#include <gmock/gmock.h>

#include "skeletons/Clipper.h"
#include "skeletons/Skeleton.h"

namespace Plotvane::Skeletons {
namespace {

MATCHER_P2(IsAt, x, y, "lies at " + testing::PrintToString(x) + ", " + testing::PrintToString(y)) {
  *result_listener << arg.x << ", " << arg.y;
  return std::abs(arg.x - x) < 0.01F && std::abs(arg.y - y) < 0.01F;
}

/// Finished, or a failed test with the reason.
ModelPtr Finished(Model model) {
  EXPECT_EQ(model.Finish(), "");
  return std::make_shared<const Model>(std::move(model));
}

Vec2 PlaceOf(const Skeleton& skeleton, int bone, Vec2 point = {}) {
  return skeleton.ToSkeleton(bone).Apply(point);
}

TEST(Skeleton, BonesHangOnEachOther) {
  const Skeleton skeleton(Finished({.bones = {{.name = "root", .setup = {10, 20, 90}},
                                              {.name = "arm", .parent = 0, .setup = {30, 0, -30, 2}}}}));
  EXPECT_THAT(PlaceOf(skeleton, 1), IsAt(10, 50));
  EXPECT_THAT(PlaceOf(skeleton, 1, {5, 0}), IsAt(15, 58.66F));
  EXPECT_THAT(PlaceOf(skeleton, 1, {0, 1}), IsAt(10 - 0.866F, 50.5F));
}

TEST(Skeleton, BonesTakeOverWhatTheyAreTold) {
  // The parent looks up and is twice as long as usual, and then mirrored as well.
  const BonePose straight{0, 0, 90, 2, 1}, mirrored{0, 0, 90, 2, -1};
  const struct {
    BonePose parent;
    Inherit inherit;
    Vec2 x, y;
  } cases[] = {
      {straight, Inherit::All, {0, 2}, {-1, 0}},
      {straight, Inherit::Nothing, {1, 0}, {0, 1}},
      {straight, Inherit::NoRotation, {1, 0}, {0, 2}},
      {straight, Inherit::NoScale, {0, 1}, {-1, 0}},
      {mirrored, Inherit::All, {0, 2}, {1, 0}},
      {mirrored, Inherit::NoRotation, {1, 0}, {0, 2}},
      {mirrored, Inherit::NoScale, {0, 1}, {1, 0}},
      {mirrored, Inherit::NoScaleOrReflection, {0, 1}, {-1, 0}},
  };
  for (const auto& [parent, inherit, x, y] : cases) {
    const Skeleton skeleton(
        Finished({.bones = {{.name = "parent", .setup = parent},
                            {.name = "child", .parent = 0, .inherit = inherit, .setup = {10, 0}}}}));
    const Affine& placed = skeleton.ToSkeleton(1);
    EXPECT_THAT(PlaceOf(skeleton, 1), IsAt(0, 20));
    EXPECT_THAT((Vec2{placed.a, placed.b}), IsAt(x.x, x.y)) << static_cast<int>(inherit);
    EXPECT_THAT((Vec2{placed.c, placed.d}), IsAt(y.x, y.y)) << static_cast<int>(inherit);
  }
}

TEST(Skeleton, APoseIsFoundAgainFromTheBonesPlace) {
  const Affine parent{0.5F, 1.2F, 0.8F, -0.4F, 7, -3};
  const BonePose pose{4, 5, 70, -1.5F, 0.5F, 0, 12};
  for (const Inherit inherit : {Inherit::All, Inherit::Nothing, Inherit::NoRotation, Inherit::NoScale,
                                Inherit::NoScaleOrReflection}) {
    const Bone bone{.inherit = inherit};
    const BonePose found = Decompose(bone, parent, Compose(bone, parent, pose), pose);
    EXPECT_THAT((Vec2{found.x, found.y}), IsAt(pose.x, pose.y));
    EXPECT_NEAR(WrapDegrees(found.rotation - pose.rotation), 0, 0.01) << static_cast<int>(inherit);
    EXPECT_THAT((Vec2{found.scaleX, found.scaleY}), IsAt(pose.scaleX, pose.scaleY));
    EXPECT_NEAR(found.shearY, pose.shearY, 0.01);
  }
}

/// An arm of two bones, 30 and 40 long, that reaches for a target.
Model Arm(Vec2 target, const ConstraintPose& setup, const BonePose& upper = {}) {
  return {.bones = {{.name = "upper", .length = 30, .setup = upper},
                    {.name = "lower", .parent = 0, .length = 40, .setup = {30}},
                    {.name = "hand", .parent = 1, .setup = {40}},
                    {.name = "target", .setup = {target.x, target.y}}},
          .constraints = {
              {.name = "reach", .bones = {0, 1}, .target = 3, .setup = setup, .kind = IkConstraint{}}}};
}

TEST(Skeleton, AnArmReachesForItsTarget) {
  // 30, 40 and 50 make a right angle at the elbow.
  const Skeleton down(Finished(Arm({50, 0}, {})));
  EXPECT_THAT(PlaceOf(down, 1), IsAt(18, -24));
  EXPECT_THAT(PlaceOf(down, 2), IsAt(50, 0));
  const Skeleton up(Finished(Arm({0, 50}, {.bendsPositive = 0})));
  EXPECT_THAT(PlaceOf(up, 1), IsAt(-24, 18));
  EXPECT_THAT(PlaceOf(up, 2), IsAt(0, 50));

  const Skeleton halfway(Finished(Arm({50, 0}, {.mix = 0.5F})));
  EXPECT_NEAR(AngleOf(PlaceOf(halfway, 1)), -53.13 / 2, 0.01);
  EXPECT_THAT(PlaceOf(Skeleton(Finished(Arm({100, 0}, {}))), 2), IsAt(70, 0));
  EXPECT_THAT(PlaceOf(Skeleton(Finished(Arm({100, 0}, {.stretches = 1}))), 2), IsAt(100, 0));
  // Within the last 20 of its reach the hand lags behind, here by 10 * 10 / 80.
  EXPECT_THAT(PlaceOf(Skeleton(Finished(Arm({60, 0}, {.softness = 20}))), 2), IsAt(58.75F, 0));
  // A bone that is stretched unevenly takes the lower one's turn along an ellipse.
  EXPECT_THAT(PlaceOf(Skeleton(Finished(Arm({40, 30}, {}, {0, 0, 0, 1.5F, 0.5F}))), 2), IsAt(40, 30));
}

TEST(Skeleton, OneBoneLooksAtItsTargetAndMayStretch) {
  const auto place = [](float targetX, const ConstraintPose& setup) {
    const Skeleton skeleton(
        Finished({.bones = {{.name = "body", .setup = {0, 10, 90}},
                            {.name = "eye", .parent = 0, .length = 20},
                            {.name = "target", .setup = {targetX, 10}}},
                  .constraints = {
                      {.name = "look", .bones = {1}, .target = 2, .setup = setup, .kind = IkConstraint{}}}}));
    return PlaceOf(skeleton, 1, {20, 0});
  };
  EXPECT_THAT(place(50, {}), IsAt(20, 10));
  EXPECT_THAT(place(50, {.stretches = 1}), IsAt(50, 10));
  EXPECT_THAT(place(10, {.stretches = 1}), IsAt(20, 10));
  EXPECT_THAT(place(10, {.compresses = 1}), IsAt(10, 10));
}

TEST(Skeleton, ABoneFollowsAnother) {
  const auto follow = [](const TransformConstraint& kind, const ConstraintPose& setup) {
    return Skeleton(Finished(
        {.bones = {{.name = "leader", .setup = {100, 0, 90, 3}},
                   {.name = "follower", .setup = {0, 50, 30}},
                   {.name = "tip", .parent = 1, .setup = {10}}},
         .constraints = {{.name = "follow", .bones = {1}, .target = 0, .setup = setup, .kind = kind}}}));
  };
  const Skeleton whole = follow({.offset = {.x = 10, .scaleX = 0, .scaleY = 0}}, {});
  EXPECT_THAT(PlaceOf(whole, 1), IsAt(100, 30));
  EXPECT_THAT(PlaceOf(whole, 2), IsAt(100, 60));
  const Skeleton half = follow({}, {.mixRotate = 0.5F, .mixX = 0.5F, .mixY = 0.5F, .mixScaleX = 0.5F});
  EXPECT_THAT(PlaceOf(half, 1), IsAt(50, 25));
  EXPECT_THAT(PlaceOf(half, 2), IsAt(50 + 10, 25 + 17.32F));
  const Skeleton more = follow({.isLocal = true, .isRelative = true}, {.mixScaleX = 0});
  EXPECT_THAT(PlaceOf(more, 1), IsAt(100, 50));
  EXPECT_THAT(PlaceOf(more, 2), IsAt(95, 58.66F));
}

TEST(Skeleton, BonesLieAlongAPath) {
  // Straight up for 90, told as a curve.
  Attachment path{.name = "path", .kind = Attachment::Kind::Path};
  Shape shape;
  for (const float y : {-10.0F, 0.0F, 30.0F, 60.0F, 90.0F, 100.0F})
    shape.influences.push_back({.position = {20, y}});
  path.shape = std::make_shared<const Shape>(shape);
  const auto lay = [&](const PathConstraint& kind, const ConstraintPose& setup) {
    return Skeleton(Finished(
        {.bones = {{.name = "root"}, {.name = "a", .length = 30}, {.name = "b", .parent = 1, .length = 30}},
         .slots = {{.name = "rail", .attachments = {"path"}, .setupAttachment = 0}},
         .skins = {{.name = "default", .entries = {{0, 0, std::make_shared<const Attachment>(path)}}}},
         .constraints = {{.name = "lay", .bones = {1, 2}, .target = 0, .setup = setup, .kind = kind}}}));
  };
  const Skeleton start = lay({}, {});
  EXPECT_THAT(PlaceOf(start, 1), IsAt(20, 0));
  EXPECT_THAT(PlaceOf(start, 2), IsAt(20, 30));
  EXPECT_THAT(PlaceOf(start, 2, {30, 0}), IsAt(20, 60));
  const Skeleton later =
      lay({.spacingMode = PathConstraint::Spacing::Percent}, {.position = 0.5F, .spacing = 0.25F});
  EXPECT_THAT(PlaceOf(later, 1), IsAt(20, 45));
  EXPECT_THAT(PlaceOf(later, 2), IsAt(20, 67.5F));
  const Skeleton scaled = lay({.positionMode = PathConstraint::Position::Fixed,
                               .spacingMode = PathConstraint::Spacing::Fixed,
                               .rotationMode = PathConstraint::Rotation::ChainScale},
                              {.position = 10, .spacing = 45});
  EXPECT_THAT(PlaceOf(scaled, 1, {30, 0}), IsAt(20, 55));
  EXPECT_THAT(PlaceOf(scaled, 2), IsAt(20, 55));
}

TEST(Skeleton, BonesOfASkinWorkWhileItIsWorn) {
  Model model{.bones = {{.name = "root"},
                        {.name = "tail", .parent = 0, .needsSkin = true},
                        {.name = "tip", .parent = 1, .needsSkin = true}},
              .skins = {{.name = "default"}, {.name = "fox", .bones = {2}}}};
  Skeleton skeleton(Finished(std::move(model)));
  EXPECT_FALSE(skeleton.IsBoneActive(1));
  skeleton.SetSkin(1);
  EXPECT_TRUE(skeleton.IsBoneActive(1) && skeleton.IsBoneActive(2));
}

TEST(Skeleton, TrianglesAreCutAlongAPolygonWithADent) {
  const std::vector<Vec2> polygon{{0, 0}, {9, 0}, {9, 9}, {6, 9}, {6, 3}, {3, 3}, {3, 9}, {0, 9}};
  const Vertex vertices[] = {{.position = {-5, -5}}, {.position = {30, -5}}, {.position = {-5, 30}}};
  const std::uint16_t triangle[] = {0, 1, 2};
  for (const bool isReversed : {false, true}) {
    Clipper clipper;
    clipper.SetPolygon(isReversed ? std::vector<Vec2>(polygon.rbegin(), polygon.rend()) : polygon);
    float area = 0;
    clipper.Cut(vertices, triangle, [&](std::span<const Vertex> corners) {
      for (std::size_t i = 0; i < corners.size(); ++i) {
        const Vec2 a = corners[i].position, b = corners[(i + 1) % corners.size()].position;
        area += (a.x * b.y - a.y * b.x) / 2;
      }
    });
    EXPECT_NEAR(area, 81 - 18, 0.01);
  }
}

}  // namespace
}  // namespace Plotvane::Skeletons
