#include <gmock/gmock.h>

#include "skeletons/Clipper.h"
#include "skeletons/Skeleton.h"

namespace Plotvane::Skeletons {
namespace {

MATCHER_P2(IsAt, x, y, "lies at " + testing::PrintToString(x) + ", " + testing::PrintToString(y)) {
  *result_listener << arg.x << ", " << arg.y;
  return std::abs(arg.x - x) < 0.01F && std::abs(arg.y - y) < 0.01F;
}

/// Checks that the model is valid.
ModelPtr MakeModel(Model model) {
  EXPECT_EQ(model.FinishLoading(), "");
  return std::make_shared<const Model>(std::move(model));
}

/// The position of a bone in the skeleton, or of a point in the coordinates of the bone.
Vec2 PositionOf(const Skeleton& skeleton, int bone, Vec2 point = {}) {
  return skeleton.BoneToSkeleton(bone).Apply(point);
}

TEST(Skeleton, ChildBonesFollowTheirParent) {
  const Skeleton skeleton(MakeModel({.bones = {{.name = "root", .setupPose = {10, 20, 90}},
                                               {.name = "arm", .parent = 0, .setupPose = {30, 0, -30, 2}}}}));
  EXPECT_THAT(PositionOf(skeleton, 1), IsAt(10, 50));
  EXPECT_THAT(PositionOf(skeleton, 1, {5, 0}), IsAt(15, 58.66F));
  EXPECT_THAT(PositionOf(skeleton, 1, {0, 1}), IsAt(10 - 0.866F, 50.5F));
}

TEST(Skeleton, InheritModeControlsInheritedTransform) {
  // Both parents are rotated by 90 degrees and have twice their length; one is mirrored as well.
  const BonePose straight{.rotation = 90, .scaleX = 2};
  const BonePose mirrored{.rotation = 90, .scaleX = 2, .scaleY = -1};
  const struct {
    BonePose parent;
    InheritMode inheritMode;
    Vec2 axisX, axisY;
  } cases[] = {
      {straight, InheritMode::All, {0, 2}, {-1, 0}},
      {straight, InheritMode::Nothing, {1, 0}, {0, 1}},
      {straight, InheritMode::NoRotation, {1, 0}, {0, 2}},
      {straight, InheritMode::NoScale, {0, 1}, {-1, 0}},
      {mirrored, InheritMode::All, {0, 2}, {1, 0}},
      {mirrored, InheritMode::NoRotation, {1, 0}, {0, 2}},
      {mirrored, InheritMode::NoScale, {0, 1}, {1, 0}},
      {mirrored, InheritMode::NoScaleOrReflection, {0, 1}, {-1, 0}},
  };
  for (const auto& [parent, inheritMode, axisX, axisY] : cases) {
    const Skeleton skeleton(MakeModel(
        {.bones = {{.name = "parent", .setupPose = parent},
                   {.name = "child", .parent = 0, .inheritMode = inheritMode, .setupPose = {10, 0}}}}));
    EXPECT_THAT(PositionOf(skeleton, 1), IsAt(0, 20)) << "every mode inherits the position";
    const Affine& transform = skeleton.BoneToSkeleton(1);
    EXPECT_THAT(AxisX(transform), IsAt(axisX.x, axisX.y)) << "inherit mode " << static_cast<int>(inheritMode);
    EXPECT_THAT(AxisY(transform), IsAt(axisY.x, axisY.y)) << "inherit mode " << static_cast<int>(inheritMode);
  }
}

TEST(Skeleton, BoneTransformRoundTripKeepsPose) {
  const Affine parent{0.5F, 1.2F, 0.8F, -0.4F, 7, -3};
  const BonePose pose{4, 5, 70, -1.5F, 0.5F, 0, 12};
  for (const InheritMode inheritMode : {InheritMode::All, InheritMode::Nothing, InheritMode::NoRotation,
                                        InheritMode::NoScale, InheritMode::NoScaleOrReflection}) {
    const Bone bone{.inheritMode = inheritMode};
    const BonePose restored = ComputePose(bone, parent, ComputeTransform(bone, parent, pose), pose);
    EXPECT_THAT((Vec2{restored.x, restored.y}), IsAt(pose.x, pose.y));
    EXPECT_NEAR(WrapDegrees(restored.rotation - pose.rotation), 0, 0.01)
        << "inherit mode " << static_cast<int>(inheritMode);
    EXPECT_THAT((Vec2{restored.scaleX, restored.scaleY}), IsAt(pose.scaleX, pose.scaleY));
    EXPECT_NEAR(restored.shearY, pose.shearY, 0.01);
  }
}

// The bones of an arm with a hand that reaches for a target.
constexpr int Forearm = 1, Hand = 2;

/// An upper arm of length 30 and a forearm of length 40.
Skeleton MakeArm(Vec2 target, const ConstraintPose& constraint, const BonePose& upperArm = {}) {
  return Skeleton(MakeModel({.bones = {{.name = "upper arm", .length = 30, .setupPose = upperArm},
                                       {.name = "forearm", .parent = 0, .length = 40, .setupPose = {30}},
                                       {.name = "hand", .parent = Forearm, .setupPose = {40}},
                                       {.name = "target", .setupPose = {target.x, target.y}}},
                             .constraints = {{.name = "reach",
                                              .bones = {0, Forearm},
                                              .target = 3,
                                              .setupPose = constraint,
                                              .kind = IkConstraint{}}}}));
}

TEST(IkConstraint, TwoBonesReachTarget) {
  // Sides of 30, 40 and 50 form a triangle with a right angle at the elbow.
  const Skeleton right = MakeArm({50, 0}, {});
  EXPECT_THAT(PositionOf(right, Forearm), IsAt(18, -24));
  EXPECT_THAT(PositionOf(right, Hand), IsAt(50, 0));
  const Skeleton up = MakeArm({0, 50}, {.bendsPositive = 0});
  EXPECT_THAT(PositionOf(up, Forearm), IsAt(-24, 18)) << "the elbow should bend to the other side";
  EXPECT_THAT(PositionOf(up, Hand), IsAt(0, 50));

  const Skeleton halfMixed = MakeArm({50, 0}, {.mix = 0.5F});
  EXPECT_NEAR(AngleOf(PositionOf(halfMixed, Forearm)), -53.13 / 2, 0.01);

  const BonePose unevenlyScaled{.scaleX = 1.5F, .scaleY = 0.5F};
  EXPECT_THAT(PositionOf(MakeArm({40, 30}, {}, unevenlyScaled), Hand), IsAt(40, 30));
}

TEST(IkConstraint, TwoBonesExtendTowardsDistantTargetAndStretchIfAllowed) {
  EXPECT_THAT(PositionOf(MakeArm({100, 0}, {}), Hand), IsAt(70, 0));
  EXPECT_THAT(PositionOf(MakeArm({100, 0}, {.stretches = 1}), Hand), IsAt(100, 0));
  // The target is 10 beyond the start of the soft range. So the hand lags behind by 10 * 10 / (4 * 20).
  EXPECT_THAT(PositionOf(MakeArm({60, 0}, {.softness = 20}), Hand), IsAt(58.75F, 0));
}

TEST(IkConstraint, OneBonePointsToTargetAndStretchesIfAllowed) {
  constexpr int Eye = 1;
  const auto endOfEye = [](float targetX, const ConstraintPose& constraint) {
    const Skeleton skeleton(MakeModel({.bones = {{.name = "body", .setupPose = {0, 10, 90}},
                                                 {.name = "eye", .parent = 0, .length = 20},
                                                 {.name = "target", .setupPose = {targetX, 10}}},
                                       .constraints = {{.name = "look",
                                                        .bones = {Eye},
                                                        .target = 2,
                                                        .setupPose = constraint,
                                                        .kind = IkConstraint{}}}}));
    return PositionOf(skeleton, Eye, {20, 0});
  };
  EXPECT_THAT(endOfEye(50, {}), IsAt(20, 10));
  EXPECT_THAT(endOfEye(50, {.stretches = 1}), IsAt(50, 10));
  EXPECT_THAT(endOfEye(10, {.stretches = 1}), IsAt(20, 10)) << "compressing isn't allowed";
  EXPECT_THAT(endOfEye(10, {.compresses = 1}), IsAt(10, 10));
}

TEST(TransformConstraint, CopiesTransformOfTarget) {
  constexpr int Follower = 1, Tip = 2;
  const auto makeSkeleton = [](const TransformConstraint& kind, const ConstraintPose& setupPose) {
    return Skeleton(MakeModel(
        {.bones = {{.name = "target", .setupPose = {100, 0, 90, 3}},
                   {.name = "follower", .setupPose = {0, 50, 30}},
                   {.name = "tip", .parent = Follower, .setupPose = {10}}},
         .constraints = {
             {.name = "follow", .bones = {Follower}, .target = 0, .setupPose = setupPose, .kind = kind}}}));
  };
  const Skeleton copied = makeSkeleton({.offset = {.x = 10, .scaleX = 0, .scaleY = 0}}, {});
  EXPECT_THAT(PositionOf(copied, Follower), IsAt(100, 30));
  EXPECT_THAT(PositionOf(copied, Tip), IsAt(100, 60));
  const Skeleton halfMixed =
      makeSkeleton({}, {.mixRotate = 0.5F, .mixX = 0.5F, .mixY = 0.5F, .mixScaleX = 0.5F});
  EXPECT_THAT(PositionOf(halfMixed, Follower), IsAt(50, 25));
  EXPECT_THAT(PositionOf(halfMixed, Tip), IsAt(50 + 10, 25 + 17.32F));
  const Skeleton added = makeSkeleton({.isLocal = true, .isRelative = true}, {.mixScaleX = 0});
  EXPECT_THAT(PositionOf(added, Follower), IsAt(100, 50));
  EXPECT_THAT(PositionOf(added, Tip), IsAt(95, 58.66F));
}

/// A straight path from (20, 0) to (20, 90), consisting of a single curve.
AttachmentPtr MakeStraightPath() {
  Shape shape;
  for (const float y : {-10.0F, 0.0F, 30.0F, 60.0F, 90.0F, 100.0F})
    shape.influences.push_back({.position = {20, y}});
  return std::make_shared<const Attachment>(Attachment{
      .name = "path", .kind = Attachment::Kind::Path, .shape = std::make_shared<const Shape>(shape)});
}

TEST(PathConstraint, AlignsBonesAlongPath) {
  constexpr int First = 1, Second = 2;
  const auto makeSkeleton = [](const PathConstraint& kind, const ConstraintPose& setupPose) {
    return Skeleton(
        MakeModel({.bones = {{.name = "root"},
                             {.name = "first", .length = 30},
                             {.name = "second", .parent = First, .length = 30}},
                   .slots = {{.name = "rail", .attachments = {"path"}, .setupAttachment = 0}},
                   .skins = {{.name = "default",
                              .entries = {{.slot = 0, .nameIndex = 0, .attachment = MakeStraightPath()}}}},
                   .constraints = {{.name = "align",
                                    .bones = {First, Second},
                                    .target = 0,
                                    .setupPose = setupPose,
                                    .kind = kind}}}));
  };
  const Skeleton atStart = makeSkeleton({}, {});
  EXPECT_THAT(PositionOf(atStart, First), IsAt(20, 0));
  EXPECT_THAT(PositionOf(atStart, Second), IsAt(20, 30));
  EXPECT_THAT(PositionOf(atStart, Second, {30, 0}), IsAt(20, 60));
  const Skeleton inMiddle =
      makeSkeleton({.spacingMode = PathConstraint::Spacing::Percent}, {.position = 0.5F, .spacing = 0.25F});
  EXPECT_THAT(PositionOf(inMiddle, First), IsAt(20, 45));
  EXPECT_THAT(PositionOf(inMiddle, Second), IsAt(20, 67.5F));
  const Skeleton scaled = makeSkeleton({.positionMode = PathConstraint::Position::Fixed,
                                        .spacingMode = PathConstraint::Spacing::Fixed,
                                        .rotationMode = PathConstraint::Rotation::ChainScale},
                                       {.position = 10, .spacing = 45});
  EXPECT_THAT(PositionOf(scaled, First, {30, 0}), IsAt(20, 55)) << "the bone should end at the next one";
  EXPECT_THAT(PositionOf(scaled, Second), IsAt(20, 55));
}

TEST(Skeleton, SkinActivatesItsBonesAndTheirAncestors) {
  constexpr int Tail = 1, Tip = 2;
  Skeleton skeleton(MakeModel({.bones = {{.name = "root"},
                                         {.name = "tail", .parent = 0, .needsSkin = true},
                                         {.name = "tip", .parent = Tail, .needsSkin = true}},
                               .skins = {{.name = "default"}, {.name = "fox", .bones = {Tip}}}}));
  EXPECT_FALSE(skeleton.IsBoneActive(Tail));
  skeleton.SetSkin(1);
  EXPECT_TRUE(skeleton.IsBoneActive(Tail));
  EXPECT_TRUE(skeleton.IsBoneActive(Tip));
}

TEST(Clipper, ClipsTrianglesToConcavePolygon) {
  // A square of 9 x 9 with a notch of 3 x 6.
  const std::vector<Vec2> polygon{{0, 0}, {9, 0}, {9, 9}, {6, 9}, {6, 3}, {3, 3}, {3, 9}, {0, 9}};
  const Vertex vertices[] = {{.position = {-5, -5}}, {.position = {30, -5}}, {.position = {-5, 30}}};
  const std::uint16_t triangle[] = {0, 1, 2};
  for (const bool isReversed : {false, true}) {
    Clipper clipper;
    clipper.SetPolygon(isReversed ? std::vector<Vec2>(polygon.rbegin(), polygon.rend()) : polygon);
    float area = 0;
    clipper.Clip(vertices, triangle, [&](std::span<const Vertex> corners) {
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
