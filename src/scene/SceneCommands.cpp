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
  const auto* move = dynamic_cast<const MoveObjectID*>(&command);
  return move ? PlaceAt(scene, move->targetID, move->anchor) : Placement();
}

Placement Resolve(const Scene& scene, const MoveCamera& command) {
  if (const auto* move = dynamic_cast<const MoveCameraXY*>(&command)) return {move->x, move->y, move->scale};
  const auto* move = dynamic_cast<const MoveCameraID*>(&command);
  return move ? LookAt(scene, move->targetID, move->anchor) : Placement();
}

Placement Mix(const Placement& from, const Placement& to, float progress) {
  return {std::lerp(from.x, to.x, progress), std::lerp(from.y, to.y, progress),
          std::lerp(from.scale, to.scale, progress)};
}

template <class Colored>
Tint TintOf(const Colored& command) {
  return {{command.r, command.g, command.b, 1}, command.saturation};
}

/// Puts the commands of one state on its timeline. Callbacks share the scene and the command, since the
/// timeline may outlive both their owners.
struct Preparation {
  std::shared_ptr<Scene> scene;
  Random& random;
  CommandTimeline& timeline;
  IResources& resources;

  /// A callback that acts on the scene as the command says.
  template <class Kind, class Action>
  auto OnScene(const std::shared_ptr<Kind>& command, Action action) const {
    return [scene = scene, command, action](auto... progress) { action(*scene, *command, progress...); };
  }

  /// The same on the object that the command names, if it is there at that moment.
  template <class Kind, class Action>
  auto OnObject(const std::shared_ptr<Kind>& command, Action action) const {
    return [scene = scene, command, action](auto... progress) {
      if (SceneObject* object = scene->FindObject(command->objectID))
        action(*scene, *object, *command, progress...);
    };
  }

  void AddEvent(const Command& command, std::function<void()> action,
                const std::string& condition = {}) const {
    timeline.AddEvent(command.id, condition, command.startTime, [action](float) { action(); });
  }

  /// A change that takes the command's time: `step` goes a part of the way, `finish` makes the end the start
  /// of the next change. Without a duration it is done at once.
  void AddChange(const Command& command, float duration, Easing easing, int order,
                 std::function<void(float)> step, std::function<void()> finish) const {
    const auto change = [easing, step, finish](float progress) {
      step(Ease(easing, progress));
      if (progress >= 1) finish();
    };
    if (duration > 0.001F) {
      timeline.AddLerp(command.id, command.startTime, duration, change, order);
    } else {
      AddEvent(command, [change] { change(1); });
    }
  }

  void Apply(const std::shared_ptr<AddObject>& command) const {
    const auto add = [&resources = resources](Scene& scene, SceneObject& object, const AddObject& add) {
      scene.AddObject(object, scene.FindDescription(add.descriptionID), resources);
    };
    AddEvent(*command, OnObject(command, add), command->condition);
  }

  void Apply(const std::shared_ptr<SetObjectVars>& command) const {
    const auto set = [&resources = resources](Scene& scene, SceneObject& object, const SetObjectVars& set) {
      scene.SetVariables(object, set.variables, resources);
    };
    AddEvent(*command, OnObject(command, set));
  }

  void Apply(const std::shared_ptr<RemoveObject>& command) const {
    AddEvent(*command,
             OnObject(command, [](Scene&, SceneObject& object, auto&) { object.root.SetActive(false); }));
  }

  void Apply(const std::shared_ptr<MoveObject>& command) const {
    const auto step = [](Scene& scene, SceneObject& object, const MoveObject& move, float progress) {
      object.Place(Mix(object.placement, Resolve(scene, move), progress));
    };
    const auto finish = [](Scene& scene, SceneObject& object, const MoveObject& move) {
      object.Arrive(Resolve(scene, move));
    };
    AddChange(*command, command->time, command->easing, 0, OnObject(command, step),
              OnObject(command, finish));
  }

  void Apply(const std::shared_ptr<FollowObject>& command) const {
    const auto follow = [](Scene& scene, SceneObject& object, const FollowObject& follow, float) {
      object.Arrive(PlaceAt(scene, follow.targetID, follow.anchor));
    };
    timeline.AddLerp(command->id, command->startTime, command->time, OnObject(command, follow), AfterMoves);
  }

  void Apply(const std::shared_ptr<FlipObject>& command) const {
    AddEvent(*command, OnObject(command, [](Scene&, SceneObject& object, auto&) {
      object.root.flipX = !object.root.flipX;
    }));
  }

  void Apply(const std::shared_ptr<PushObjectFront>& command) const {
    AddEvent(*command,
             OnObject(command, [](Scene& scene, SceneObject& object, auto&) { scene.BringToFront(object); }));
  }

  void Apply(const std::shared_ptr<SetObjectColor>& command) const {
    const auto step = [](Scene& scene, SceneObject& object, const SetObjectColor& color, float progress) {
      object.tint.Step(TintOf(color), progress);
      scene.ApplyColor(object);
    };
    const auto finish = [](Scene&, SceneObject& object, const SetObjectColor& color) {
      object.tint.Finish(TintOf(color));
    };
    AddChange(*command, command->time, Easing::Linear, 0, OnObject(command, step), OnObject(command, finish));
  }

  /// Objects come at the start and leave at the end, as long as nothing draws the way between.
  void Apply(const std::shared_ptr<ObjectTransition>& command) const {
    const auto show = OnObject(command, [](Scene&, SceneObject& object, const ObjectTransition& transition) {
      object.root.SetActive(!transition.outTransition);
    });
    const float delay = command->outTransition ? command->time : 0;
    timeline.AddEvent(command->id, command->startTime + delay, [show](float) { show(); });
  }

  void Apply(const std::shared_ptr<AnimateObject>& command) const {
    const auto animate = [](Scene&, SceneObject& object, const AnimateObject& animate, float progress) {
      object.root.Animate(animate.animation, progress);
    };
    if (command->time > 0.001F) {
      timeline.AddLerp(command->id, command->startTime, command->time, OnObject(command, animate));
    } else {
      AddEvent(*command, [play = OnObject(command, animate)] { play(-1.0F); });
    }
  }

  void Apply(const std::shared_ptr<SetObjectClickable>& command) const {
    const auto set = [](Scene&, SceneObject& object, const SetObjectClickable& clickable) {
      object.clickTarget = clickable.nextID;
    };
    AddEvent(*command, OnObject(command, set));
  }

  void Apply(const std::shared_ptr<MoveCamera>& command) const {
    const auto step = [](Scene& scene, const MoveCamera& move, float progress) {
      scene.camera.Place(MixCamera(scene.camera.Arrived(), Resolve(scene, move), progress));
    };
    const auto finish = [](Scene& scene, const MoveCamera& move) {
      scene.camera.Arrive(Resolve(scene, move));
    };
    const bool looksAtObject = dynamic_cast<const MoveCameraID*>(command.get());
    AddChange(*command, command->time, command->easing, looksAtObject ? AfterFollows : 0,
              OnScene(command, step), OnScene(command, finish));
  }

  void Apply(const std::shared_ptr<CameraFollow>& command) const {
    const auto follow = [](Scene& scene, const CameraFollow& follow, float) {
      scene.camera.Arrive(LookAt(scene, follow.targetID, follow.anchor));
    };
    timeline.AddLerp(command->id, command->startTime, command->time, OnScene(command, follow), AfterFollows);
  }

  void Apply(const std::shared_ptr<ShakeCamera>& command) const {
    const auto shake = [&random = random](Scene& scene, const ShakeCamera& shake, float progress) {
      const float x = random.Between(-shake.amountX, shake.amountX);
      const float y = random.Between(-shake.amountY, shake.amountY);
      scene.camera.Shake(shake.layers, Vec2{x, y} * (1 - progress));
    };
    timeline.AddLerp(command->id, command->startTime, command->time, OnScene(command, shake), AfterCamera);
  }

  void Apply(const std::shared_ptr<CameraColor>& command) const {
    const auto step = [](Scene& scene, const CameraColor& color, float progress) {
      for (SceneLayer* layer : scene.camera.FindLayers(color.layers)) {
        layer->tint.Step(TintOf(color), progress);
        scene.ApplyColor(*layer);
      }
    };
    const auto finish = [](Scene& scene, const CameraColor& color) {
      for (SceneLayer* layer : scene.camera.FindLayers(color.layers)) layer->tint.Finish(TintOf(color));
    };
    AddChange(*command, command->time, Easing::Linear, 0, OnScene(command, step), OnScene(command, finish));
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
