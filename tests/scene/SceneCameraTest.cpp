#include <gtest/gtest.h>

#include "scene/SceneCamera.h"

namespace Plotvane {
namespace {

void ExpectNear(Vec2 actual, Vec2 expected) {
  EXPECT_NEAR(actual.x, expected.x, 1e-3);
  EXPECT_NEAR(actual.y, expected.y, 1e-3);
}

TEST(SceneCamera, FitsDesignHeightIntoView) {
  // The view is 10 world units high.
  const SceneCamera camera(1080, 1920, {{"back"}});
  const Affine toWorld = camera.LayerToWorld(camera.Layers()[0]);
  ExpectNear(toWorld.Apply({0, 0}), {-2.8125F, -5});
  ExpectNear(toWorld.Apply({1080, 1920}), {2.8125F, 5});
}

TEST(SceneCamera, MovesAndZoomsLayersByTheirParallaxFactor) {
  constexpr float WorldUnitsPerDesignUnit = 0.01F;
  struct Case {
    float parallaxFactor;
    /// Position of the middle of the layer's left edge in the view, in design units. Without the camera, it
    /// is (0, 500).
    Vec2 leftEdge;
    float scale;
  };
  // With a parallax factor of 1, the camera moves the layer by (-700, -500): 2 * 100 to the left, and half of
  // the additional size to the left and down.
  for (const auto& [parallaxFactor, leftEdge, scale] :
       {Case{1, {-700, 500}, 2}, Case{0, {0, 500}, 1}, Case{0.5F, {-350, 500}, 1.5F}, Case{2, {-1400, 0}, 2},
        Case{-1, {700, 1000}, 1}}) {
    SCOPED_TRACE(parallaxFactor);
    SceneCamera camera(1000, 1000, {{"layer", parallaxFactor}});
    camera.SetPositionAndZoom({.x = 100, .y = 0, .scale = 2});
    const Affine toWorld = camera.LayerToWorld(camera.Layers()[0]);
    ExpectNear(toWorld.Apply({0, 500}), (leftEdge - Vec2{500, 500}) * WorldUnitsPerDesignUnit);
    EXPECT_NEAR(toWorld.a, scale * WorldUnitsPerDesignUnit, 1e-6);
  }
}

TEST(SceneCamera, ShakeOffsetsDoNotAccumulate) {
  SceneCamera camera(100, 100, {{"near"}, {"far", 0.5F}, {"still"}});
  const std::vector<std::string> shakenLayers{"near", "far"};
  const auto offsetOf = [&](const char* layer) {
    constexpr float DesignUnitsPerWorldUnit = 10;
    return camera.LayerToWorld(*camera.FindLayer(layer)).Apply({50, 50}) * DesignUnitsPerWorldUnit;
  };
  camera.Shake(shakenLayers, {7, 7});
  camera.Shake(shakenLayers, {10, -2});
  ExpectNear(offsetOf("near"), {10, -2});
  ExpectNear(offsetOf("far"), {5, -1});
  ExpectNear(offsetOf("still"), {0, 0});
  camera.SetPositionAndZoom({});
  ExpectNear(offsetOf("near"), {0, 0});
}

TEST(SceneCamera, InterpolatesZoomExponentially) {
  const Placement halfway = LerpCamera({0, 0, 1}, {30, 60, 4}, 0.5F);
  EXPECT_NEAR(halfway.scale, 2, 1e-5);
  EXPECT_NEAR(halfway.x, 20, 1e-4);
  EXPECT_NEAR(halfway.y, 40, 1e-4);
  const Placement halfwayWithoutZoom = LerpCamera({0, 0, 1}, {10, 0, 1.005F}, 0.5F);
  EXPECT_NEAR(halfwayWithoutZoom.x, 5, 1e-4);
}

TEST(SceneCamera, IgnoresMoveWithZeroScale) {
  SceneCamera camera(100, 100, {{"layer"}});
  camera.MoveTo({10, 0, 2});
  camera.MoveTo({0, 0, 0});
  EXPECT_EQ(camera.LastReachedTarget().scale, 2);
  EXPECT_NEAR(camera.LayerToWorld(camera.Layers()[0]).a, 0.2F, 1e-6);
}

}  // namespace
}  // namespace Plotvane
