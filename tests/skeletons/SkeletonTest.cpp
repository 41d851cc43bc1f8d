#include "skeletons/Skeleton.h"

#include "Pixels.h"
#include "skeletons/SkeletonMesh.h"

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

}  // namespace
}  // namespace Plotvane::Skeletons
