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

/// Transitions that are shorter than this (in seconds) show or hide the object immediately.
constexpr float MinDuration = 0.001F;

constexpr const char* FadeShader = "ObjectTransition/Fade";

// --- Transitions that move the object

// In the following functions, `visibility` is 0 while the object is hidden, and 1 when it is completely
// visible.

void Turn(const Scene&, SceneObject& object, float visibility) {
  object.root.transitionScale.x = std::sin(visibility * std::numbers::pi_v<float> / 2);
}

/// Size of the object in design units.
Vec2 DesignSizeOf(const Scene& scene, const SceneObject& object) {
  const Rect bounds = object.root.GetBounds().value_or(Rect{});
  return Vec2{bounds.width, bounds.height} * (1 / scene.camera.DesignToWorldScale());
}

void RiseFromBelow(const Scene& scene, SceneObject& object, float visibility) {
  object.root.transitionOffset = {0, (visibility - 1) * DesignSizeOf(scene, object).y};
}

void SlideFromLeft(const Scene& scene, SceneObject& object, float visibility) {
  const float distance = object.root.position.x + DesignSizeOf(scene, object).x;
  object.root.transitionOffset = {(visibility - 1) * distance, 0};
}

void SlideFromRight(const Scene& scene, SceneObject& object, float visibility) {
  const float distanceToEdge = scene.camera.DesignWidth() - object.root.position.x;
  const float distance = distanceToEdge + DesignSizeOf(scene, object).x;
  object.root.transitionOffset = {(1 - visibility) * distance, 0};
}

// --- Types of transitions

/// A transition either moves the object itself, or draws an image of it with a shader.
struct TransitionEffect {
  /// Moves the object during the transition. Null if the transition uses a shader instead.
  void (*move)(const Scene&, SceneObject&, float visibility) = nullptr;
  const char* shader = FadeShader;
  /// Direction in which a wipe uncovers the image.
  Vec4 direction;
  /// Space that the shader needs around the object, as a fraction of the object's height.
  float margin = 0;
};

/// Returns how an object appears or disappears in this type of transition.
TransitionEffect EffectOf(ObjectTransition::Type type) {
  using enum ObjectTransition::Type;
  static const std::map<ObjectTransition::Type, TransitionEffect> effects{
      {Fade, {}},
      {Blur, {.shader = "ObjectTransition/Blur", .margin = 0.06F}},
      {Flip, {.move = Turn}},
      {PopBottom, {.move = RiseFromBelow}},
      {PopLeft, {.move = SlideFromLeft}},
      {PopRight, {.move = SlideFromRight}},
      {WipeBottom, {.shader = "ObjectTransition/Wipe", .direction = {0, 1, 0, 0}}},
      {WipeLeft, {.shader = "ObjectTransition/Wipe", .direction = {1, 0, 0, 0}}},
      {WipeRight, {.shader = "ObjectTransition/Wipe", .direction = {-1, 0, 0, 0}}},
  };
  const auto found = effects.find(type);
  return found == effects.end() ? TransitionEffect{} : found->second;
}

// --- Playing a transition

/// Returns null if the object wasn't added, for example because the condition of its `AddObject` command
/// isn't met. A transition must not show such an object.
SceneObject* FindAddedObject(const Scene& scene, const std::string& id) {
  SceneObject* object = scene.FindObject(id);
  return object && object->isAdded ? object : nullptr;
}

/// Makes the object visible at the start of a transition.
void ShowAtStart(const ObjectTransition& command, SceneObject& object) {
  // Undo an earlier transition, which may have moved the object out of the scene.
  if (!command.outTransition) object.root.ResetTransition();
  object.SetVisible(true);
}

/// Shows or hides the object immediately.
void ApplyWithoutAnimation(const Scene& scene, const ObjectTransition& command) {
  SceneObject* object = FindAddedObject(scene, command.objectID);
  if (!object) return;
  ShowAtStart(command, *object);
  if (command.outTransition) object->SetVisible(false);
}

/// Plays the transition of one command. The timeline may play it several times.
class TransitionPlayer {
 public:
  TransitionPlayer(std::shared_ptr<Scene> scene, std::shared_ptr<ObjectTransition> command,
                   IResources& resources)
      : scene(std::move(scene)),
        command(std::move(command)),
        effect(EffectOf(this->command->type)),
        shader(ShaderLoader::Find(effect.shader, resources)) {}

  /// Makes the object visible. If the transition uses a shader, the object itself is then hidden again, and
  /// an image of it is drawn instead.
  void Start() {
    SceneObject* object = FindAddedObject(*scene, command->objectID);
    if (!object) return;
    ShowAtStart(*command, *object);
    if (effect.move) return;

    const std::shared_ptr<Imposter> newImposter = RenderImposter(*object);
    object->SetVisible(false);
    object->imposter = newImposter;
    imposter = newImposter;
    SetProgress(0);
  }

  /// Called in each frame of the transition. `progress` goes from 0 to 1, even if the object disappears.
  void SetProgress(float progress) {
    SceneObject* object = FindAddedObject(*scene, command->objectID);
    if (!object) return;
    const float visibility = command->outTransition ? 1 - progress : progress;
    if (effect.move) return effect.move(*scene, *object, visibility);

    // A later command may have shown or hidden the object, or started another transition.
    const bool isInterrupted = !object->imposter || object->imposter != imposter.lock();
    if (isInterrupted) return;
    object->imposter->SetProgress(visibility);
    if (progress >= 1) object->SetVisible(!command->outTransition);
  }

 private:
  std::shared_ptr<Imposter> RenderImposter(SceneObject& object) const {
    Graphics& graphics = scene->services.graphics;
    Material material(shader ? shader : graphics.FindShader(FadeShader));
    material.Set("_direction", effect.direction);
    return Imposter::Render(object.root, material, effect.margin, graphics, scene->ScreenSize());
  }

  std::shared_ptr<Scene> scene;
  std::shared_ptr<ObjectTransition> command;
  TransitionEffect effect;
  /// Null if the shader couldn't be loaded. `FadeShader` is then used instead.
  ShaderPtr shader;
  /// The image that `Start` has rendered. Owned by the scene object.
  std::weak_ptr<Imposter> imposter;
};

void WarmUpTransition(Graphics& graphics, const ShaderPtr& shader) {
  // Don't use a power of two: most images have other sizes, for which drivers may compile a different variant
  // of the shader.
  constexpr int TextureSize = 5;
  WarmUpShader(graphics, Material(shader, BlendState::Premultiplied()),
               SceneSnapshot::Create(graphics, TextureSize, TextureSize, {.withAlpha = true}));
}

}  // namespace

void RequestObjectTransition(const ObjectTransition& command, IResourceRequests& requests,
                             const SceneServices& services) {
  const TransitionEffect effect = EffectOf(command.type);
  if (effect.move || command.time < MinDuration) return;
  ShaderLoader::Request(effect.shader, requests, services.media, WarmUpTransition);
}

// Adds the transition of a command, which shows or hides an object of the scene, to the timeline.
void AddObjectTransition(CommandTimeline& timeline, const std::shared_ptr<Scene>& scene,
                         const std::shared_ptr<ObjectTransition>& command, IResources& resources) {
  if (command->time < MinDuration) {
    timeline.AddEvent(command->id, command->startTime,
                      [scene, command](float) { ApplyWithoutAnimation(*scene, *command); });
    return;
  }
  const auto player = std::make_shared<TransitionPlayer>(scene, command, resources);
  timeline.AddEvent(command->id, command->startTime, [player](float) { player->Start(); });
  timeline.AddLerp(command->id, command->startTime, command->time,
                   [player](float progress) { player->SetProgress(progress); });
}

}  // namespace Plotvane
