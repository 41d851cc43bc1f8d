#pragma once

#include <span>
#include <string>
#include <string_view>
#include <vector>

#include "platform/graphics/Camera.h"
#include "scene/SceneLayer.h"

namespace Plotvane {

/// Position and scale of a scene object or of the camera. The position is in design units: the scene's layout
/// defines how many of them fill the height of the view.
struct Placement {
  float x = 0, y = 0, scale = 1;
};

/// The scene's layers, and a camera that pans and zooms with parallax: it moves and scales each layer
/// according to the layer's parallax factor. The design height always fills the height of the view.
class SceneCamera {
 public:
  SceneCamera() = default;
  SceneCamera(int designWidth, int designHeight, std::vector<SceneLayer> layers);

  std::vector<SceneLayer>& Layers() { return layers; }
  const std::vector<SceneLayer>& Layers() const { return layers; }
  /// Returns null if there is no layer with this name.
  const SceneLayer* FindLayer(std::string_view name) const;
  /// Ignores names of layers that don't exist.
  std::vector<SceneLayer*> FindLayers(std::span<const std::string> names);

  float DesignWidth() const { return width; }
  float DesignHeight() const { return height; }

  /// Moves the camera. (x, y) is its offset from the center of the scene's layout, and `scale` its zoom.
  /// Removes the current offset of a camera shake. Does nothing if `scale` isn't above 0.
  void SetPositionAndZoom(const Placement& placement);
  /// Performs one step of a move to `target`. `progress` is 0 at the start of the move and 1 at `target`;
  /// easing curves can overshoot. `isFinalStep` ends the move at `target`, where the next one starts.
  void MoveTowards(const Placement& target, float progress, bool isFinalStep);
  void MoveTo(const Placement& target);
  /// Returns the target of the last finished move. The next move starts there.
  const Placement& LastReachedTarget() const { return lastReachedTarget; }
  /// The camera's zoom factor. Above 1, the camera is zoomed in.
  float Zoom() const { return zoom; }
  /// Performs one step of a camera shake: moves the named layers by `offset`, in design units. The next step
  /// replaces the offset, and the next movement of the camera removes it.
  void Shake(std::span<const std::string> layerNames, Vec2 offset);

  /// Returns the transform from layer coordinates to world coordinates.
  Affine LayerToWorld(const SceneLayer& layer) const;
  /// Converts world coordinates to design units, ignoring the camera's pan and zoom.
  Vec2 WorldToDesignUnits(Vec2 worldPosition) const;
  /// Factor that converts lengths from design units to world units.
  float DesignToWorldScale() const { return height > 0 ? 2 * view.size / height : 1; }
  /// The camera that draws the world. It never moves: pans and zooms move the layers instead.
  const Camera& WorldCamera() const { return view; }

 private:
  float width = 0, height = 0;
  std::vector<SceneLayer> layers;
  /// The offset by which the camera moves the layers, in design units. Each layer multiplies it by its
  /// `parallaxFactor`.
  Vec2 layerOffset;
  float zoom = 1;
  Placement lastReachedTarget;
  Camera view;
};

/// Interpolates between two placements of the camera. The zoom is interpolated exponentially: with a linear
/// interpolation, zooming in would seem to slow down. The position follows the zoom, so that the view zooms
/// towards a fixed point.
Placement LerpCamera(const Placement& from, const Placement& to, float progress);

}  // namespace Plotvane
