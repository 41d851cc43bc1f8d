#pragma once

#include <functional>
#include <string>

#include "engine/Engine.h"
#include "scene/Scene.h"

namespace Plotvane {

/// Lets the pointer take hold of the scene's objects and move them about, for tools that arrange scenes.
class ObjectDragging {
 public:
  /// Told of every step, with the object's new place in the units of the design.
  using Listener = std::function<void(const std::string& objectID, Vec2 position)>;

  explicit ObjectDragging(Listener onObjectMoved) : onObjectMoved(std::move(onObjectMoved)) {}

  void Update(Scene& scene, const FrameInput& input);

 private:
  Listener onObjectMoved;
  std::string draggedID;
  /// From the object's place to the pointer.
  Vec2 hold;
};

}  // namespace Plotvane
