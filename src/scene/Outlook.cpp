/*
 * Estimates, from a list of commands, which part of a picture can come into view and at how many
 * pixels. The constructor gathers the placements of camera and objects, `Look` turns those of the
 * camera into one rectangle per layer, and `ViewOf` maps that rectangle back into the picture.
 * Where a movement can't be foreseen, `ViewOf` gives the pixel size without a part.
 */
#include "scene/Outlook.h"

#include <algorithm>
#include <cmath>

#include "story/commands/Scene2D.h"

namespace Plotvane {
namespace {

using namespace Commands::Scene2D;

template <class... Kinds>
bool IsAnyOf(const Command& command) {
  return (dynamic_cast<const Kinds*>(&command) || ...);
}

}  // namespace

Outlook::Outlook(const Scene& scene, const CommandList& commands) {
  Moves camera;
  float nearest = 1, largest = 1;
  for (const CommandPtr& command : commands) {
    if (const auto* move = dynamic_cast<const MoveCameraXY*>(command.get())) {
      camera.places.push_back({move->x, move->y, move->scale});
      nearest = std::max(nearest, move->scale);
    } else if (const auto* move = dynamic_cast<const MoveObjectXY*>(command.get())) {
      // A new entry already holds a default placement, so this one is added to it.
      objects[move->objectID].places.push_back({move->x, move->y, move->scale});
      largest = std::max(largest, move->scale);
    } else if (const auto* move = dynamic_cast<const MoveObjectID*>(command.get())) {
      objects[move->objectID].goesAnywhere = true;
    } else if (const auto* follow = dynamic_cast<const FollowObject*>(command.get())) {
      objects[follow->objectID].goesAnywhere = true;
    } else if (const auto* flip = dynamic_cast<const FlipObject*>(command.get())) {
      objects[flip->objectID].goesAnywhere = true;
    } else if (const auto* transition = dynamic_cast<const ObjectTransition*>(command.get())) {
      // A picture is taken of the whole object.
      objects[transition->objectID].goesAnywhere = true;
    } else if (command && IsAnyOf<MoveCameraID, CameraFollow>(*command)) {
      camera.goesAnywhere = true;
    }
  }
  // Both factors start at 1, so smaller scales never lower the result. Camera scale 2 and object
  // scale 1.5 give 3 times the plain ratio of screen to design height.
  pixelsPerUnit = nearest * largest * scene.ScreenSize().y / scene.camera.DesignHeight();
  // Without this call `layers` stays empty, and `ViewOf` then sets no part.
  if (!camera.goesAnywhere) Look(scene, camera, commands);
}

void Outlook::Look(const Scene& scene, const Moves& cameraMoves, const CommandList& commands) {
  // Things sway, and hasty moves overshoot.
  const Vec2 screen = scene.ScreenSize();
  const float margin = screen.x / 8;
  const auto toWorld =
      scene.camera.View().WorldToScreen(static_cast<int>(screen.x), static_cast<int>(screen.y)).Inverse();
  // On a screen 1600 pixels wide the margin is 200, so x runs from -200 to 1800.
  const Rect seen = toWorld->Bounds({-margin, -margin, screen.x + 2 * margin, screen.y + 2 * margin});

  // A copy, so that trying out placements leaves the scene's own camera alone.
  SceneCamera camera = scene.camera;
  const auto look = [&] {
    for (const SceneLayer& layer : camera.Layers()) {
      const auto toLayer = camera.ToWorld(layer).Inverse();
      if (!toLayer) continue;
      const Rect part = toLayer->Bounds(seen);
      const auto [known, isNew] = layers.try_emplace(layer.name, part);
      // The rectangle only grows, to enclose what each placement shows.
      if (!isNew) known->second = known->second.Unite(part);
    }
  };
  for (const Placement& place : cameraMoves.places) {
    camera.Arrive(place);
    look();
    for (const CommandPtr& command : commands) {
      const auto* shake = dynamic_cast<const ShakeCamera*>(command.get());
      if (!shake) continue;
      for (const float direction : {-1.0F, 1.0F}) {
        camera.Shake(shake->layers, Vec2{shake->amountX, shake->amountY} * direction);
        look();
      }
    }
  }
}

PictureView Outlook::ViewOf(const std::string& objectID, const std::string& layer, const Affine& toObject,
                            const Rect& place) const {
  // The length of the transformed x axis, which rotation doesn't change: a = 0 and b = 2 give 2.
  const float scale = pixelsPerUnit * std::hypot(toObject.a, toObject.b);
  PictureView view{.pixels = {std::abs(place.width) * scale, std::abs(place.height) * scale}};
  const auto seen = layers.find(layer);
  const auto known = objects.find(objectID);
  // An object that no command moves gets the default placement, so the loop below runs at least
  // once and `part` is set.
  const Moves moves = known == objects.end() ? Moves{} : known->second;
  if (seen == layers.end() || moves.goesAnywhere) return view;

  std::optional<Rect> part;
  for (const Placement& at : moves.places) {
    const Affine toLayer = Affine::Placement({at.x, at.y}, 0, {at.scale, at.scale}) * toObject *
                           Affine{place.width, 0, 0, place.height, place.x, place.y};
    // The matrix leads from the unit square to the layer, so its inverse yields fractions of the
    // picture: with `place` at x 100, 200 wide and otherwise untransformed, layer x 150 becomes
    // 0.25.
    const auto toPicture = toLayer.Inverse();
    if (!toPicture) return view;
    const Rect now = toPicture->Bounds(seen->second);
    part = part ? part->Unite(now) : now;
  }
  view.part = *part;
  return view;
}

}  // namespace Plotvane
