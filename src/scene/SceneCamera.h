#pragma once

#include <span>
#include <string>
#include <string_view>
#include <vector>

#include "base/Random.h"
#include "platform/graphics/Camera.h"
#include "scene/SceneLayer.h"

namespace Plotvane {

/// Where a placed object or the camera is, in the units of the scene's design size.
struct Placement {
  float x = 0, y = 0, scale = 1;
};

/// The scene's layers and the camera that travels over them. Its view is fixed; each layer is moved and
/// scaled under it instead, by its own influence. The design height always fills the height of the view.
class SceneCamera {
 public:
  SceneCamera() = default;
  SceneCamera(int designWidth, int designHeight, std::vector<SceneLayer> layers);

  std::vector<SceneLayer>& Layers() { return layers; }
  const std::vector<SceneLayer>& Layers() const { return layers; }
  /// Null for a name that no layer has.
  const SceneLayer* FindLayer(std::string_view name) const;
  std::vector<SceneLayer*> FindLayers(std::span<const std::string> names);

  float DesignWidth() const { return width; }
  float DesignHeight() const { return height; }

  /// Centers the view on the design's center plus (x, y) and zooms by `scale`. Ends the current step of a
  /// shake. Does nothing if `scale` isn't above 0.
  void SetPlacement(const Placement& target);
  /// Interpolates from the last target to `target`. Call it with `arrives` at the end of a move: the next one
  /// then starts from there.
  void MoveTowards(const Placement& target, float way, bool arrives);
  void MoveTo(const Placement& target);
  /// End of the last finished move.
  const Placement& LastTarget() const { return lastTarget; }
  /// How many times as large as at rest things are shown.
  float Zoom() const { return zoom; }
  /// One step of a shake: pushes the named layers off the place that the camera gives them, until the next
  /// step or placement.
  void Shake(std::span<const std::string> names, Vec2 push);
  /// The same by chance, no farther than `most` in any direction.
  void Shake(std::span<const std::string> names, Vec2 most, Random& random);

  /// From the coordinates of the objects on a layer to the world.
  Affine ToWorld(const SceneLayer& layer) const;
  /// The point of the design that lies there while the camera rests.
  Vec2 ToDesign(Vec2 world) const;
  /// World units per unit of the design.
  float DesignToWorldScale() const { return height > 0 ? 2 * view.size / height : 1; }
  /// What the view shows of the world.
  const Camera& View() const { return view; }

 private:
  float width = 0, height = 0;
  std::vector<SceneLayer> layers;
  Vec2 position;
  float zoom = 1;
  Placement lastTarget;
  Camera view;
};

/// Interpolates between two placements of the camera. The zoom is interpolated exponentially and the position
/// along with it, so that zooming in looks steady.
Placement LerpCamera(const Placement& from, const Placement& to, float progress);

}  // namespace Plotvane
