#include <gtest/gtest.h>

#include "scene/SceneCamera.h"

namespace Plotvane {
namespace {

void ExpectNear(Vec2 actual, Vec2 expected) {
  EXPECT_NEAR(actual.x, expected.x, 1e-3);
  EXPECT_NEAR(actual.y, expected.y, 1e-3);
}

TEST(SceneCamera, FitsTheDesignHeightIntoTheView) {
  const SceneCamera camera(1080, 1920, {{"back"}});
  const Affine toWorld = camera.ToWorld(camera.Layers()[0]);
  ExpectNear(toWorld.Apply({0, 0}), {-2.8125F, -5});
  ExpectNear(toWorld.Apply({1080, 1920}), {2.8125F, 5});
}

TEST(SceneCamera, MovesAndZoomsEachLayerByItsInfluence) {
  struct Case {
    float influence;
    Vec2 left;  // where the design's left edge at half height goes
    float unit;
  };
  // The view is 1000 units wide and high, so a camera at (100, 0) with zoom 2 is placed at (-700, -500).
  for (const Case& expected : {Case{1, {-700, 500}, 2}, Case{0, {0, 500}, 1}, Case{0.5F, {-350, 500}, 1.5F},
                               Case{2, {-1400, 0}, 2}, Case{-1, {700, 1000}, 1}}) {
    SCOPED_TRACE(expected.influence);
    SceneCamera camera(1000, 1000, {{"layer", expected.influence}});
    camera.SetPlacement({100, 0, 2});
    const Affine toWorld = camera.ToWorld(camera.Layers()[0]);
    ExpectNear(toWorld.Apply({0, 500}), (expected.left - Vec2{500, 500}) * 0.01F);
    EXPECT_NEAR(toWorld.a, expected.unit * 0.01F, 1e-6);
  }
}

TEST(SceneCamera, ShakeNeverAddsUpAndEndsWithTheNextPlacement) {
  SceneCamera camera(100, 100, {{"near"}, {"far", 0.5F}, {"still"}});
  const std::vector<std::string> shaken{"near", "far"};
  const auto origin = [&](int layer) { return camera.ToWorld(camera.Layers()[layer]).Apply({50, 50}) * 10; };
  camera.Shake(shaken, {7, 7});
  camera.Shake(shaken, {10, -2});
  ExpectNear(origin(0), {10, -2});
  ExpectNear(origin(1), {5, -1});
  ExpectNear(origin(2), {0, 0});
  camera.SetPlacement({});
  ExpectNear(origin(0), {0, 0});
}

TEST(SceneCamera, ZoomsByEqualFactorsInEqualTimes) {
  const Placement half = LerpCamera({0, 0, 1}, {30, 60, 4}, 0.5F);
  EXPECT_NEAR(half.scale, 2, 1e-5);
  EXPECT_NEAR(half.x, 20, 1e-4);
  EXPECT_NEAR(half.y, 40, 1e-4);
  EXPECT_NEAR(LerpCamera({0, 0, 1}, {10, 0, 1.005F}, 0.5F).x, 5, 1e-4);
}

TEST(SceneCamera, IgnoresAZoomToNothing) {
  SceneCamera camera(100, 100, {{"layer"}});
  camera.MoveTo({10, 0, 2});
  camera.MoveTo({0, 0, 0});
  EXPECT_EQ(camera.LastTarget().scale, 2);
  EXPECT_NEAR(camera.ToWorld(camera.Layers()[0]).a, 0.2F, 1e-6);
}

}  // namespace
}  // namespace Plotvane
