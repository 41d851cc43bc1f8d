/*
 * Each call ends or continues the current drag before it looks for a new one, so a press first
 * moves the object in the next call.
 */
#include "scene/ObjectDragging.h"

namespace Plotvane {

// Moves the dragged object with the pointer. Pressing on an object starts a drag.
void ObjectDragging::Update(Scene& scene, const FrameInput& input) {
  const Vec2 world = scene.camera.WorldCamera().ScreenToWorld({input.pointerX, input.pointerY},
                                                              input.screenWidth, input.screenHeight);
  const Vec2 pointer = scene.camera.WorldToDesignUnits(world);
  if (input.pointerReleased) draggedID.clear();
  if (SceneObject* dragged = scene.FindObject(draggedID)) {
    dragged->root.position = pointer - pointerOffset;
    if (onObjectMoved) onObjectMoved(dragged->id, dragged->root.position);
  }

  const bool canStartDrag = input.pointerPressed && input.CursorWithinScreen();
  SceneObject* const touched = canStartDrag ? scene.FindObjectAt(world) : nullptr;
  if (!touched) return;
  draggedID = touched->id;
  // Keeping this distance stops the object from jumping to the pointer: grabbed at x 110 while at
  // 100, it goes to 120 when the pointer reaches 130.
  pointerOffset = pointer - touched->root.position;
}

}  // namespace Plotvane
