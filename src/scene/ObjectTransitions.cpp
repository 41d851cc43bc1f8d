#include "scene/ObjectTransitions.h"

#include <cmath>
#include <map>
#include <numbers>

#include "platform/graphics/ShaderWarmUp.h"
#include "scene/Imposter.h"
#include "scene/SceneSnapshot.h"
#include "scene/ShaderLoader.h"

namespace Plotvane {
namespace {

using Commands::Scene2D::ObjectTransition;

/// Seconds below which an object comes or goes at once.
constexpr float Instant = 0.001F;

/// In all of these, `there` goes from 0, nothing of the object is to be seen, to 1, it is in its place.

void Turn(const Scene&, SceneObject& object, float there) {
  object.root.transitionScale.x = std::sin(there * std::numbers::pi_v<float> / 2);
}

/// How large the object looks, in units of the design.
Vec2 SizeOf(const Scene& scene, const SceneObject& object) {
  const Rect bounds = object.root.GetBounds().value_or(Rect{});
  return Vec2{bounds.width, bounds.height} * (1 / scene.camera.DesignToWorldScale());
}

void RiseFromBelow(const Scene& scene, SceneObject& object, float there) {
  object.root.transitionOffset = {0, (there - 1) * SizeOf(scene, object).y};
}

void SlideFromLeft(const Scene& scene, SceneObject& object, float there) {
  object.root.transitionOffset = {(there - 1) * (object.root.position.x + SizeOf(scene, object).x), 0};
}

void SlideFromRight(const Scene& scene, SceneObject& object, float there) {
  const float toEdge = scene.camera.DesignWidth() - object.root.position.x;
  object.root.transitionOffset = {(1 - there) * (toEdge + SizeOf(scene, object).x), 0};
}

/// Either the object itself moves, or a shader draws a picture of it.
struct Way {
  void (*move)(const Scene&, SceneObject&, float there) = nullptr;
  const char* shader = "ObjectTransition/Fade";
  /// Where a wipe goes.
  Vec4 direction;
  /// How much of the picture's height the shader needs around the object.
  float room = 0;
};

Way WayOf(ObjectTransition::Type type) {
  using enum ObjectTransition::Type;
  static const std::map<ObjectTransition::Type, Way> ways{
      {Fade, {}},
      {Blur, {.shader = "ObjectTransition/Blur", .room = 0.06F}},
      {Flip, {.move = Turn}},
      {PopBottom, {.move = RiseFromBelow}},
      {PopLeft, {.move = SlideFromLeft}},
      {PopRight, {.move = SlideFromRight}},
      {WipeBottom, {.shader = "ObjectTransition/Wipe", .direction = {0, 1, 0, 0}}},
      {WipeLeft, {.shader = "ObjectTransition/Wipe", .direction = {1, 0, 0, 0}}},
      {WipeRight, {.shader = "ObjectTransition/Wipe", .direction = {-1, 0, 0, 0}}},
  };
  const auto found = ways.find(type);
  return found == ways.end() ? Way{} : found->second;
}

/// Null for an object that a condition has kept away: it doesn't come by a transition either.
SceneObject* FindAdded(const Scene& scene, const std::string& id) {
  SceneObject* object = scene.FindObject(id);
  return object && object->isAdded ? object : nullptr;
}

/// Whatever way an object left by, it comes back to its place.
void Show(const ObjectTransition& command, SceneObject& object) {
  if (!command.outTransition) object.root.ResetTransition();
  object.Show(true);
}

/// One transition of one object. The timeline may play it several times.
class Run {
 public:
  Run(std::shared_ptr<Scene> scene, std::shared_ptr<ObjectTransition> command, IResources& resources)
      : scene(std::move(scene)),
        command(std::move(command)),
        way(WayOf(this->command->type)),
        shader(ShaderLoader::Find(way.shader, resources)) {}

  void Begin() {
    SceneObject* object = FindAdded(*scene, command->objectID);
    if (!object) return;
    Show(*command, *object);
    if (way.move) return;
    Graphics& graphics = scene->services.graphics;
    Material effect(shader ? shader : graphics.FindShader(Way().shader));
    effect.Set("_direction", way.direction);
    const auto made =
        std::make_shared<Imposter>(object->root, effect, way.room, graphics, scene->ScreenSize());
    object->Show(false);
    object->imposter = made;
    picture = made;
    Step(0);
  }

  void Step(float progress) {
    SceneObject* object = FindAdded(*scene, command->objectID);
    if (!object) return;
    const float there = command->outTransition ? 1 - progress : progress;
    if (way.move) return way.move(*scene, *object, there);
    // Something newer may have taken the object's place, and the end is its own then.
    if (!object->imposter || picture.lock() != object->imposter) return;
    object->imposter->SetProgress(there);
    if (progress >= 1) object->Show(!command->outTransition);
  }

 private:
  std::shared_ptr<Scene> scene;
  std::shared_ptr<ObjectTransition> command;
  Way way;
  ShaderPtr shader;
  std::weak_ptr<Imposter> picture;
};

}  // namespace

void RequestObjectTransition(const ObjectTransition& command, IResourceRequests& requests,
                             const SceneServices& services) {
  const Way way = WayOf(command.type);
  if (way.move || command.time < Instant) return;
  ShaderLoader::Request(way.shader, requests, services.media,
                        [](Graphics& graphics, const ShaderPtr& shader) {
                          constexpr int side = 5;  // as most are, no power of two
                          WarmUpShader(graphics, Material(shader, BlendState::Premultiplied()),
                                       SceneSnapshot::Create(graphics, side, side, {.withAlpha = true}));
                        });
}

void AddObjectTransition(CommandTimeline& timeline, const std::shared_ptr<Scene>& scene,
                         const std::shared_ptr<ObjectTransition>& command, IResources& resources) {
  if (command->time < Instant) {
    timeline.AddEvent(command->id, command->startTime, [=](float) {
      SceneObject* object = FindAdded(*scene, command->objectID);
      if (!object) return;
      Show(*command, *object);
      if (command->outTransition) object->Show(false);
    });
    return;
  }
  const auto run = std::make_shared<Run>(scene, command, resources);
  timeline.AddEvent(command->id, command->startTime, [run](float) { run->Begin(); });
  timeline.AddLerp(command->id, command->startTime, command->time,
                   [run](float progress) { run->Step(progress); });
}

}  // namespace Plotvane
