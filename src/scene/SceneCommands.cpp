#include "scene/SceneCommands.h"

#include <algorithm>
#include <cmath>
#include <functional>

#include "engine/Easing.h"
#include "scene/AnchorNode.h"
#include "story/commands/Scene2D.h"

namespace Plotvane {
namespace {

using namespace Commands::Scene2D;
using Scene2DNodes::AnchorNode;

// Interpolations that look at other objects come after those that move them, and the shake after all placing.
constexpr int AfterMoves = 1, AfterFollows = 16, AfterCamera = 17;

/// The anchor that a command names, when it is a point of the scene for the moment.
AnchorNode* FindAnchor(SceneObject& object, const std::string& anchor) {
  auto* node = dynamic_cast<AnchorNode*>(object.root.FindNode(anchor));
  return node && node->GetLayer() ? node : nullptr;
}

/// Where an object stands that is sent to another one, or to an anchor on it. That is found anew at every
/// step, so the target may move meanwhile.
Placement PlaceAt(const Scene& scene, const std::string& targetID, const std::string& anchor) {
  SceneObject* target = scene.FindObject(targetID);
  if (!target) return {};
  const float scale = target->root.scale;
  if (const AnchorNode* node = FindAnchor(*target, anchor)) {
    const auto toLayer = scene.camera.ToWorld(*node->GetLayer()).Inverse();
    const Vec2 point = toLayer ? toLayer->Apply(node->GetWorldPosition()) : Vec2{};
    return {point.x, point.y, scale * node->scale};
  }
  return {target->root.position.x, target->root.position.y, scale};
}

/// Where the camera stands that looks at an object, or at an anchor on it, as large as that is.
Placement LookAt(const Scene& scene, const std::string& targetID, const std::string& anchor) {
  SceneObject* target = scene.FindObject(targetID);
  if (!target) return {};
  Placement place = PlaceAt(scene, targetID, anchor);
  if (const AnchorNode* node = FindAnchor(*target, anchor)) {
    place.scale = node->GetWorldScale() / scene.camera.ToWorld(*node->GetLayer()).a;
  }
  return {place.x - scene.camera.DesignWidth() / 2, place.y - scene.camera.DesignHeight() / 2, place.scale};
}

Placement Resolve(const Scene& scene, const MoveObject& command) {
  if (const auto* move = dynamic_cast<const MoveObjectXY*>(&command)) return {move->x, move->y, move->scale};
  if (const auto* move = dynamic_cast<const MoveObjectID*>(&command))
    return PlaceAt(scene, move->targetID, move->anchor);
  return {};
}

Placement Resolve(const Scene& scene, const MoveCamera& command) {
  if (const auto* move = dynamic_cast<const MoveCameraXY*>(&command)) return {move->x, move->y, move->scale};
  if (const auto* move = dynamic_cast<const MoveCameraID*>(&command))
    return LookAt(scene, move->targetID, move->anchor);
  return {};
}

Placement Mix(const Placement& from, const Placement& to, float progress) {
  return {std::lerp(from.x, to.x, progress), std::lerp(from.y, to.y, progress),
          std::lerp(from.scale, to.scale, progress)};
}

template <class Colored>
Tint TintOf(const Colored& command) {
  return {{command.r, command.g, command.b, 1}, command.saturation};
}

/// The commands of one state on their way to its timeline. Callbacks share the scene and the command, since
/// the timeline may outlive both their owners.
struct Preparation {
  std::shared_ptr<Scene> scene;
  Random& random;
  CommandTimeline& timeline;
  IResources& resources;

  using Action = std::function<void(Scene&, SceneObject&)>;

  /// Does something with the object that the command names, if it is there then.
  template <class Kind>
  void AddObjectEvent(const std::shared_ptr<Kind>& command, Action action,
                      const std::string& condition = {}) const {
    timeline.AddEvent(command->id, condition, command->startTime, [scene = scene, command, action](float) {
      if (SceneObject* object = scene->FindObject(command->objectID)) action(*scene, *object);
    });
  }

  /// A change that takes the command's time: `step` goes a part of the way, `finish` makes the end the start
  /// of the next change. Without a duration it is done at once.
  template <class Step, class Finish>
  void AddChange(const Command& command, float duration, Easing easing, int order, Step step,
                 Finish finish) const {
    if (duration <= 0.001F) {
      timeline.AddEvent(command.id, command.startTime, [step, finish](float) {
        step(1);
        finish();
      });
      return;
    }
    timeline.AddLerp(
        command.id, command.startTime, duration,
        [easing, step, finish](float progress) {
          step(Ease(easing, progress));
          if (progress >= 1) finish();
        },
        order);
  }

  void Apply(const std::shared_ptr<AddObject>& command) const {
    AddObjectEvent(
        command,
        [command, &resources = resources](Scene& scene, SceneObject& object) {
          scene.AddObject(object, scene.FindDescription(command->descriptionID), resources);
        },
        command->condition);
  }

  void Apply(const std::shared_ptr<SetObjectVars>& command) const {
    AddObjectEvent(command, [command, &resources = resources](Scene& scene, SceneObject& object) {
      scene.SetVariables(object, command->variables, resources);
    });
  }

  void Apply(const std::shared_ptr<RemoveObject>& command) const {
    AddObjectEvent(command, [](Scene&, SceneObject& object) { object.root.SetActive(false); });
  }

  void Apply(const std::shared_ptr<MoveObject>& command) const {
    AddChange(
        *command, command->time, command->easing, 0,
        [scene = scene, command](float progress) {
          if (SceneObject* object = scene->FindObject(command->objectID)) {
            object->Place(Mix(object->placement, Resolve(*scene, *command), progress));
          }
        },
        [scene = scene, command] {
          if (SceneObject* object = scene->FindObject(command->objectID))
            object->Arrive(Resolve(*scene, *command));
        });
  }

  void Apply(const std::shared_ptr<FollowObject>& command) const {
    timeline.AddLerp(
        command->id, command->startTime, command->time,
        [scene = scene, command](float) {
          if (SceneObject* object = scene->FindObject(command->objectID)) {
            object->Arrive(PlaceAt(*scene, command->targetID, command->anchor));
          }
        },
        AfterMoves);
  }

  void Apply(const std::shared_ptr<FlipObject>& command) const {
    AddObjectEvent(command, [](Scene&, SceneObject& object) { object.root.flipX = !object.root.flipX; });
  }

  void Apply(const std::shared_ptr<PushObjectFront>& command) const {
    AddObjectEvent(command, [](Scene& scene, SceneObject& object) { scene.BringToFront(object); });
  }

  void Apply(const std::shared_ptr<SetObjectColor>& command) const {
    AddChange(
        *command, command->time, Easing::Linear, 0,
        [scene = scene, command](float progress) {
          if (SceneObject* object = scene->FindObject(command->objectID)) {
            object->tint.Step(TintOf(*command), progress);
            scene->ApplyColor(*object);
          }
        },
        [scene = scene, command] {
          if (SceneObject* object = scene->FindObject(command->objectID))
            object->tint.Finish(TintOf(*command));
        });
  }

  /// Objects come and go at once as long as nothing draws the way between.
  void Apply(const std::shared_ptr<ObjectTransition>& command) const {
    AddObjectEvent(command, [command](Scene&, SceneObject& object) {
      if (command->outTransition) object.root.SetActive(false);
    });
  }

  void Apply(const std::shared_ptr<AnimateObject>& command) const {
    if (command->time <= 0.001F) {
      AddObjectEvent(command,
                     [command](Scene&, SceneObject& object) { object.root.Animate(command->animation, -1); });
      return;
    }
    timeline.AddLerp(command->id, command->startTime, command->time,
                     [scene = scene, command](float progress) {
                       if (SceneObject* object = scene->FindObject(command->objectID))
                         object->root.Animate(command->animation, progress);
                     });
  }

  void Apply(const std::shared_ptr<SetObjectClickable>& command) const {
    AddObjectEvent(command, [command](Scene&, SceneObject& object) { object.clickTarget = command->nextID; });
  }

  void Apply(const std::shared_ptr<MoveCamera>& command) const {
    const bool looksAtObject = dynamic_cast<const MoveCameraID*>(command.get());
    AddChange(
        *command, command->time, command->easing, looksAtObject ? AfterFollows : 0,
        [scene = scene, command](float progress) {
          scene->camera.Place(MixCamera(scene->camera.Arrived(), Resolve(*scene, *command), progress));
        },
        [scene = scene, command] { scene->camera.Arrive(Resolve(*scene, *command)); });
  }

  void Apply(const std::shared_ptr<CameraFollow>& command) const {
    timeline.AddLerp(
        command->id, command->startTime, command->time,
        [scene = scene, command](float) {
          scene->camera.Arrive(LookAt(*scene, command->targetID, command->anchor));
        },
        AfterFollows);
  }

  void Apply(const std::shared_ptr<ShakeCamera>& command) const {
    timeline.AddLerp(
        command->id, command->startTime, command->time,
        [scene = scene, &random = random, command](float progress) {
          const float x = random.Between(-command->amountX, command->amountX);
          const float y = random.Between(-command->amountY, command->amountY);
          scene->camera.Shake(command->layers, Vec2{x, y} * (1 - progress));
        },
        AfterCamera);
  }

  void Apply(const std::shared_ptr<CameraColor>& command) const {
    const auto forLayers = [scene = scene, command](auto change) {
      for (SceneLayer& layer : scene->camera.Layers()) {
        if (std::ranges::find(command->layers, layer.name) != command->layers.end()) change(layer);
      }
    };
    AddChange(
        *command, command->time, Easing::Linear, 0,
        [=, scene = scene](float progress) {
          forLayers([&](SceneLayer& layer) {
            layer.tint.Step(TintOf(*command), progress);
            scene->ApplyColor(layer);
          });
        },
        [=] { forLayers([&](SceneLayer& layer) { layer.tint.Finish(TintOf(*command)); }); });
  }

  /// Applies the command as the first of the kinds that it is.
  template <class... Kinds>
  bool ApplyFirst(const CommandPtr& command) const {
    const auto apply = [&]<class Kind>(std::shared_ptr<Kind> known) {
      if (known) Apply(known);
      return known != nullptr;
    };
    return (apply(std::dynamic_pointer_cast<Kinds>(command)) || ...);
  }
};

}  // namespace

bool SceneCommands::Apply(CommandTimeline& timeline, const CommandPtr& command, IResources& resources) const {
  return Preparation{scene, random, timeline, resources}
      .ApplyFirst<AddObject, SetObjectVars, RemoveObject, MoveObject, FollowObject, FlipObject,
                  PushObjectFront, SetObjectColor, ObjectTransition, AnimateObject, SetObjectClickable,
                  MoveCamera, CameraFollow, ShakeCamera, CameraColor>(command);
}

}  // namespace Plotvane
