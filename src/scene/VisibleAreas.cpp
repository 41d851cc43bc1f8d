#include "scene/VisibleAreas.h"

#include <algorithm>
#include <cmath>
#include <map>
#include <string_view>
#include <unordered_map>

#include "scene/AnchorNode.h"
#include "story/commands/Scene2D.h"

namespace Plotvane {
namespace {

using namespace Commands::Scene2D;
using AreaByLayer = VisibleAreas::AreaByLayer;

/// Returns an empty map: layers without an entry count as completely visible.
AreaByLayer EverythingVisible() {
  return {};
}

/// The possible placements of an object or of the camera during a state.
struct Path {
  /// The initial placement, and the target of each command that moves the object or the camera. During a
  /// movement, the object or the camera is anywhere between two consecutive placements.
  std::vector<Placement> placements{{}};
  /// Whether some placements are known only when the state is played.
  bool isUnpredictable = false;
};

/// The object or anchor on which a command centers the camera.
struct CameraTarget {
  std::string objectID;
  /// Empty if the camera is centered on the object itself.
  std::string anchorID;
  auto operator<=>(const CameraTarget&) const = default;
};

struct Movements {
  Path camera;
  /// Paths of the objects that move, by object id.
  std::map<std::string, Path> objects;
  float maxObjectScale = 1;
  /// For each target, the time in seconds at which the camera is first centered on it.
  std::map<CameraTarget, float> cameraTargets;
};

// --- Movements of the objects and the camera

void AddCameraTarget(Movements& movements, const auto& command) {
  const CameraTarget target{command.targetID, command.anchor};
  const auto [entry, isNew] = movements.cameraTargets.try_emplace(target, command.startTime);
  if (!isNew) entry->second = std::min(entry->second, command.startTime);
}

/// Collects the positions to which a command moves an object or the camera. Objects whose positions aren't
/// computed in advance are marked as unpredictable: they are loaded completely.
void AddMovement(Movements& movements, const Command* command) {
  if (const auto* move = dynamic_cast<const MoveCameraXY*>(command)) {
    movements.camera.placements.push_back({move->x, move->y, move->scale});
  } else if (const auto* move = dynamic_cast<const MoveObjectXY*>(command)) {
    movements.objects[move->objectID].placements.push_back({move->x, move->y, move->scale});
    movements.maxObjectScale = std::max(movements.maxObjectScale, move->scale);
  } else if (const auto* move = dynamic_cast<const MoveObjectID*>(command)) {
    movements.objects[move->objectID].isUnpredictable = true;
  } else if (const auto* follow = dynamic_cast<const FollowObject*>(command)) {
    movements.objects[follow->objectID].isUnpredictable = true;
  } else if (const auto* flip = dynamic_cast<const FlipObject*>(command)) {
    movements.objects[flip->objectID].isUnpredictable = true;
  } else if (const auto* transition = dynamic_cast<const ObjectTransition*>(command)) {
    // A transition may draw the whole object to an image. Treat its movement as unpredictable, so that the
    // parts outside of the visible area are loaded, too.
    movements.objects[transition->objectID].isUnpredictable = true;
  } else if (const auto* move = dynamic_cast<const MoveCameraID*>(command)) {
    AddCameraTarget(movements, *move);
  } else if (const auto* follow = dynamic_cast<const CameraFollow*>(command)) {
    AddCameraTarget(movements, *follow);
  }
}

Affine TransformOf(const Placement& placement) {
  return Affine::FromPositionRotationScale({placement.x, placement.y}, 0, {placement.scale, placement.scale});
}

/// Adds the transforms that an anchor can have within its object. `description` and `variables` define the
/// object's current variant.
void AddAnchorTransforms(std::vector<Affine>& transforms, const Scene& scene, const std::string& anchorID,
                         const NodeDescriptionPtr& description, const ObjectVariables& variables) {
  const auto addAnchor = [&](const NodeDescription& node, const Affine& parentToObject) {
    const auto* anchor = dynamic_cast<const Scene2DNodes::AnchorNode::Description*>(&node);
    if (!anchor || anchor->id != anchorID) return;
    const Affine anchorToObject = parentToObject * TransformOf({anchor->x, anchor->y, anchor->scale});
    const bool isNew = std::ranges::find(transforms, anchorToObject) == transforms.end();
    if (isNew) transforms.push_back(anchorToObject);
  };
  scene.factories.VisitDescriptions(description, variables, addAnchor);
}

/// Returns the possible transforms of a camera target (an object or one of its anchors) relative to its
/// object. An anchor can have several, because the variants of the object can place it differently.
///
/// `firstTime`: when the camera is first centered on the target. Returns an empty list if the state adds the
/// object later than that: the camera is then first centered on the object of the previous state.
std::vector<Affine> FindTransformsInObject(const Scene& scene, const CommandList& commands,
                                           const CameraTarget& target, float firstTime) {
  const bool isAnchor = !target.anchorID.empty();
  std::vector<Affine> transforms;
  NodeDescriptionPtr description;
  ObjectVariables variables;
  for (const CommandPtr& command : commands) {
    const auto* add = dynamic_cast<const AddObject*>(command.get());
    const auto* setVariables = dynamic_cast<const SetObjectVars*>(command.get());
    if (add && add->objectID == target.objectID) {
      const bool isAddedTooLate = !description && add->startTime > firstTime;
      if (isAddedTooLate) return {};
      description = scene.FindDescription(add->descriptionID);
      variables.clear();
      if (!isAnchor) transforms = {Affine()};
    } else if (setVariables && setVariables->objectID == target.objectID) {
      for (const auto& [name, value] : setVariables->variables) variables[name] = value;
    } else {
      continue;
    }
    if (isAnchor) AddAnchorTransforms(transforms, scene, target.anchorID, description, variables);
  }
  return transforms;
}

/// Some commands center the camera on an object or on one of its anchors. Adds the resulting camera
/// placements: one for each combination of an object placement and an anchor position.
void AddCameraPlacementsAtTargets(Movements& movements, const Scene& scene, const CommandList& commands) {
  for (const auto& [target, firstTime] : movements.cameraTargets) {
    const auto moved = movements.objects.find(target.objectID);
    const Path objectPath = moved == movements.objects.end() ? Path() : moved->second;
    std::vector<Affine> transforms;
    if (!objectPath.isUnpredictable) transforms = FindTransformsInObject(scene, commands, target, firstTime);
    if (transforms.empty()) {
      movements.camera.isUnpredictable = true;
      continue;
    }
    for (const Placement& objectPlacement : objectPath.placements) {
      for (const Affine& targetToObject : transforms) {
        const Affine targetToScene = TransformOf(objectPlacement) * targetToObject;
        movements.camera.placements.push_back({.x = targetToScene.x - scene.camera.DesignWidth() / 2,
                                               .y = targetToScene.y - scene.camera.DesignHeight() / 2,
                                               .scale = std::hypot(targetToScene.a, targetToScene.b)});
      }
    }
  }
}

// --- Visible areas

/// Returns the number of screen pixels per design unit, at the largest zoom of the camera and the largest
/// scale of an object.
float FindMaxPixelsPerUnit(const Scene& scene, const Movements& movements) {
  float maxZoom = 1;
  for (const Placement& placement : movements.camera.placements) maxZoom = std::max(maxZoom, placement.scale);
  return maxZoom * movements.maxObjectScale * scene.ScreenSize().y / scene.camera.DesignHeight();
}

/// Extends the visible area of a layer to include `area`.
void AddArea(AreaByLayer& areas, const std::string& layer, const Rect& area) {
  const auto [entry, isNew] = areas.try_emplace(layer, area);
  if (!isNew) entry->second = entry->second.Unite(area);
}

/// Returns how far the commands can shake each layer.
std::unordered_map<std::string_view, Vec2> MaxShakeOffsets(const CommandList& commands) {
  std::unordered_map<std::string_view, Vec2> offsets;
  for (const CommandPtr& command : commands) {
    const auto* shake = dynamic_cast<const ShakeCamera*>(command.get());
    if (!shake) continue;
    for (const std::string& layer : shake->layers) {
      Vec2& offset = offsets[layer];
      offset = {std::max(offset.x, std::abs(shake->amountX)), std::max(offset.y, std::abs(shake->amountY))};
    }
  }
  return offsets;
}

/// For each layer, returns the area that becomes visible while the camera moves along its path, in layer
/// coordinates. If the path can't be predicted, the whole scene counts as visible.
AreaByLayer FindLayerAreas(const Scene& scene, const Path& cameraPath, const CommandList& commands) {
  if (cameraPath.isUnpredictable) return EverythingVisible();
  // Margin for swaying nodes and for easing curves that overshoot.
  constexpr float MarginPerScreenSize = 1 / 8.0F;
  const Vec2 screen = scene.ScreenSize();
  const auto screenToWorld = scene.camera.WorldCamera()
                                 .WorldToScreen(static_cast<int>(screen.x), static_cast<int>(screen.y))
                                 .Inverse();
  const Rect screenArea{0, 0, screen.x, screen.y};
  const Rect visibleWorld =
      screenToWorld->TransformedBounds(screenArea.WithMargin(screen * MarginPerScreenSize));
  const auto shakeOffsets = MaxShakeOffsets(commands);

  AreaByLayer areas;
  SceneCamera camera = scene.camera;
  for (const Placement& placement : cameraPath.placements) {
    camera.MoveTo(placement);
    for (const SceneLayer& layer : camera.Layers()) {
      const auto worldToLayer = camera.LayerToWorld(layer).Inverse();
      if (!worldToLayer) continue;
      const auto shake = shakeOffsets.find(layer.name);
      const Vec2 shakeOffset = shake == shakeOffsets.end() ? Vec2() : shake->second;
      const Vec2 margin = shakeOffset * std::abs(layer.parallaxFactor * layer.designToWorldScale);
      AddArea(areas, layer.name, worldToLayer->TransformedBounds(visibleWorld.WithMargin(margin)));
    }
  }
  return areas;
}

/// For each layer, returns the area that becomes visible while an object moves along its path, in object
/// coordinates. If the path can't be predicted, the whole object counts as visible.
AreaByLayer FindObjectAreas(const AreaByLayer& layerAreas, const Path& objectPath) {
  if (objectPath.isUnpredictable) return EverythingVisible();
  AreaByLayer areas;
  for (const Placement& placement : objectPath.placements) {
    const auto layerToObject = TransformOf(placement).Inverse();
    if (!layerToObject) return EverythingVisible();
    for (const auto& [layer, area] : layerAreas)
      AddArea(areas, layer, layerToObject->TransformedBounds(area));
  }
  return areas;
}

/// Converts an area of an object to the coordinates of one of its images. There, the lower left corner of the
/// image is (0, 0), and the upper right corner is (1, 1). Returns the whole image if it has no size.
Rect ToImageCoordinates(const Rect& objectArea, const Affine& parentToObject, const Rect& imageArea) {
  const Affine imageToParent{imageArea.width, 0, 0, imageArea.height, imageArea.x, imageArea.y};
  const Affine imageToObject = parentToObject * imageToParent;
  const std::optional<Affine> objectToImage = imageToObject.Inverse();
  return objectToImage ? objectToImage->TransformedBounds(objectArea) : Rect{0, 0, 1, 1};
}

}  // namespace

// Predicts which parts of the scene can become visible while the commands run. Checks every position to which
// the commands move the camera and the objects.
VisibleAreas VisibleAreas::Predict(const Scene& scene, const CommandList& commands) {
  Movements movements;
  for (const CommandPtr& command : commands) AddMovement(movements, command.get());
  // Some commands move the camera to an object. Add these camera placements last, because they depend on
  // where the objects move.
  AddCameraPlacementsAtTargets(movements, scene, commands);

  VisibleAreas result;
  result.maxPixelsPerUnit = FindMaxPixelsPerUnit(scene, movements);
  result.layerAreas = FindLayerAreas(scene, movements.camera, commands);
  for (const auto& [objectID, path] : movements.objects)
    result.objectAreas[objectID] = FindObjectAreas(result.layerAreas, path);
  return result;
}

// Predicts how large an image of a scene object will appear on the screen, and which part of the image will
// be visible. `imageArea` is in the coordinates of the image's parent node, and `parentToObject` converts
// them to those of the object.
ImageVisibility VisibleAreas::VisibilityOf(const std::string& objectID, const std::string& layer,
                                           const Affine& parentToObject, const Rect& imageArea) const {
  const float parentScale = std::hypot(parentToObject.a, parentToObject.b);
  const float pixelsPerUnit = maxPixelsPerUnit * parentScale;
  ImageVisibility visibility;
  visibility.sizeOnScreen = {std::abs(imageArea.width) * pixelsPerUnit,
                             std::abs(imageArea.height) * pixelsPerUnit};
  // If the visible area is unknown, the whole image counts as visible.
  const Rect* visibleArea = FindVisibleArea(objectID, layer);
  if (visibleArea) visibility.area = ToImageCoordinates(*visibleArea, parentToObject, imageArea);
  return visibility;
}

// Returns the visible area of a layer in the coordinates of the object. Returns null if it can't be
// predicted.
const Rect* VisibleAreas::FindVisibleArea(const std::string& objectID, const std::string& layer) const {
  // Object coordinates are the same as layer coordinates unless a command moves the object.
  const auto movedObject = objectAreas.find(objectID);
  const AreaByLayer& areas = movedObject == objectAreas.end() ? layerAreas : movedObject->second;
  const auto area = areas.find(layer);
  return area == areas.end() ? nullptr : &area->second;
}

}  // namespace Plotvane
