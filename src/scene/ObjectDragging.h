#pragma once

#include <functional>
#include <string>

#include "engine/Engine.h"
#include "scene/Scene.h"

namespace Plotvane {

/// Moves objects of the scene by drag and drop, for tools that edit stories.
class ObjectDragging {
 public:
  /// Called in each frame of a drag. `position` is the object's new position in design units.
  using Listener = std::function<void(const std::string& objectID, Vec2 position)>;

  explicit ObjectDragging(Listener onObjectMoved) : onObjectMoved(std::move(onObjectMoved)) {}

  void Update(Scene& scene, const FrameInput& input);

 private:
  Listener onObjectMoved;
  /// Empty if no object is being dragged.
  std::string draggedID;
  /// Vector from the object's position to the pointer.
  Vec2 pointerOffset;
};

}  // namespace Plotvane
