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

struct Moves {
  /// All between them is on the way.
  std::vector<Placement> places{{}};
  /// To a place that is found only then.
  bool goesAnywhere = false;
};

Affine Placed(const Placement& at) {
  return Affine::Placement({at.x, at.y}, 0, {at.scale, at.scale});
}

/// Where the commands send the camera that looks at an object, or at an anchor on it, from some time on and
/// in whatever the object looks like. None when that shows only then.
std::vector<Placement> LookAt(const Scene& scene, const CommandList& commands, const std::string& targetID,
                              const std::string& anchor, float since, const Moves& moves) {
  if (moves.goesAnywhere) return {};
  std::vector<Affine> points;
  NodeDescriptionPtr description;
  ObjectVariables variables;
  const auto find = [&](const NodeDescription& node, const Affine& toObject) {
    const auto* point = dynamic_cast<const Scene2DNodes::AnchorNode::Description*>(&node);
    if (!point || point->id != anchor) return;
    const Affine place = toObject * Placed({point->x, point->y, point->scale});
    if (std::ranges::find(points, place) == points.end()) points.push_back(place);
  };
  for (const CommandPtr& command : commands) {
    const auto* add = dynamic_cast<const AddObject*>(command.get());
    const auto* set = dynamic_cast<const SetObjectVars*>(command.get());
    if (add && add->objectID == targetID) {
      // Until then it is where the state before has left it.
      if (!description && add->startTime > since) return {};
      description = scene.FindDescription(add->descriptionID);
      variables.clear();
      if (anchor.empty()) points.assign(1, {});
    } else if (set && set->objectID == targetID) {
      for (const auto& [name, value] : set->variables) variables[name] = value;
    } else {
      continue;
    }
    if (!anchor.empty()) scene.factories.Visit(description, variables, find);
  }
  std::vector<Placement> places;
  for (const Placement& at : moves.places) {
    for (const Affine& point : points) {
      const Affine inScene = Placed(at) * point;
      places.push_back({inScene.x - scene.camera.DesignWidth() / 2,
                        inScene.y - scene.camera.DesignHeight() / 2, std::hypot(inScene.a, inScene.b)});
    }
  }
  return places;
}

/// How far the commands push each layer at most.
std::unordered_map<std::string_view, Vec2> Pushes(const CommandList& commands) {
  std::unordered_map<std::string_view, Vec2> pushes;
  for (const CommandPtr& command : commands) {
    const auto* shake = dynamic_cast<const ShakeCamera*>(command.get());
    if (!shake) continue;
    for (const std::string& layer : shake->layers) {
      Vec2& most = pushes[layer];
      most = {std::max(most.x, std::abs(shake->amountX)), std::max(most.y, std::abs(shake->amountY))};
    }
  }
  return pushes;
}

Rect Widen(const Rect& rect, Vec2 margin) {
  return {rect.x - margin.x, rect.y - margin.y, rect.width + 2 * margin.x, rect.height + 2 * margin.y};
}

}  // namespace

VisibleAreas::VisibleAreas(const Scene& scene, const CommandList& commands) {
  Moves camera;
  std::map<std::string, Moves> moved;
  /// Objects at which the camera looks, and the anchors on them, with the time when it first does.
  std::map<std::pair<std::string, std::string>, float> sights;
  const auto look = [&](const auto& command) {
    const auto [sight, isNew] = sights.try_emplace({command.targetID, command.anchor}, command.startTime);
    if (!isNew) sight->second = std::min(sight->second, command.startTime);
  };
  float nearest = 1, largest = 1;
  for (const CommandPtr& command : commands) {
    if (const auto* move = dynamic_cast<const MoveCameraXY*>(command.get())) {
      camera.places.push_back({move->x, move->y, move->scale});
    } else if (const auto* move = dynamic_cast<const MoveObjectXY*>(command.get())) {
      moved[move->objectID].places.push_back({move->x, move->y, move->scale});
      largest = std::max(largest, move->scale);
    } else if (const auto* move = dynamic_cast<const MoveObjectID*>(command.get())) {
      moved[move->objectID].goesAnywhere = true;
    } else if (const auto* follow = dynamic_cast<const FollowObject*>(command.get())) {
      moved[follow->objectID].goesAnywhere = true;
    } else if (const auto* flip = dynamic_cast<const FlipObject*>(command.get())) {
      moved[flip->objectID].goesAnywhere = true;
    } else if (const auto* transition = dynamic_cast<const ObjectTransition*>(command.get())) {
      // A picture is taken of the whole object.
      moved[transition->objectID].goesAnywhere = true;
    } else if (const auto* move = dynamic_cast<const MoveCameraID*>(command.get())) {
      look(*move);
    } else if (const auto* follow = dynamic_cast<const CameraFollow*>(command.get())) {
      look(*follow);
    }
  }
  for (const auto& [sight, since] : sights) {
    const auto& [targetID, anchor] = sight;
    const auto target = moved.find(targetID);
    const auto places =
        LookAt(scene, commands, targetID, anchor, since, target == moved.end() ? Moves() : target->second);
    camera.goesAnywhere |= places.empty();
    camera.places.insert(camera.places.end(), places.begin(), places.end());
  }
  for (const Placement& place : camera.places) nearest = std::max(nearest, place.scale);
  pixelsPerUnit = nearest * largest * scene.ScreenSize().y / scene.camera.DesignHeight();
  if (!camera.goesAnywhere) Look(scene, camera.places, commands);
  for (const auto& [id, moves] : moved) objects[id] = moves.goesAnywhere ? Parts() : SeenFrom(moves.places);
}

void VisibleAreas::Look(const Scene& scene, const std::vector<Placement>& places,
                        const CommandList& commands) {
  const Vec2 screen = scene.ScreenSize();
  const auto toWorld =
      scene.camera.View().WorldToScreen(static_cast<int>(screen.x), static_cast<int>(screen.y)).Inverse();
  // Things sway, and hasty moves overshoot.
  const Rect seen = toWorld->Bounds(Widen({0, 0, screen.x, screen.y}, screen * (1 / 8.0F)));
  const auto pushes = Pushes(commands);

  SceneCamera camera = scene.camera;
  for (const Placement& place : places) {
    camera.MoveTo(place);
    for (const SceneLayer& layer : camera.Layers()) {
      const auto toLayer = camera.ToWorld(layer).Inverse();
      if (!toLayer) continue;
      const auto push = pushes.find(layer.name);
      const Vec2 most = push == pushes.end() ? Vec2() : push->second;
      const Rect part =
          toLayer->Bounds(Widen(seen, most * std::abs(layer.influence * layer.designToWorldScale)));
      const auto [known, isNew] = layers.try_emplace(layer.name, part);
      if (!isNew) known->second = known->second.Unite(part);
    }
  }
}

VisibleAreas::Parts VisibleAreas::SeenFrom(const std::vector<Placement>& places) const {
  Parts parts;
  for (const Placement& at : places) {
    const auto toObject = Affine::Placement({at.x, at.y}, 0, {at.scale, at.scale}).Inverse();
    if (!toObject) return {};
    for (const auto& [layer, seen] : layers) {
      const Rect part = toObject->Bounds(seen);
      const auto [known, isNew] = parts.try_emplace(layer, part);
      if (!isNew) known->second = known->second.Unite(part);
    }
  }
  return parts;
}

ImageVisibility VisibleAreas::ViewOf(const std::string& objectID, const std::string& layer,
                                     const Affine& toObject, const Rect& place) const {
  const float scale = pixelsPerUnit * std::hypot(toObject.a, toObject.b);
  ImageVisibility view{.sizeOnScreen = {std::abs(place.width) * scale, std::abs(place.height) * scale}};
  const auto moved = objects.find(objectID);
  const Parts& parts = moved == objects.end() ? layers : moved->second;
  const auto seen = parts.find(layer);
  const auto toPicture = (toObject * Affine{place.width, 0, 0, place.height, place.x, place.y}).Inverse();
  if (seen != parts.end() && toPicture) view.area = toPicture->Bounds(seen->second);
  return view;
}

}  // namespace Plotvane
