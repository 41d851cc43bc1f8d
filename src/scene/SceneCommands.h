#pragma once

#include <memory>
#include <vector>

#include "engine/CommandEffects.h"
#include "scene/Scene.h"

namespace Plotvane {

namespace Commands::Scene2D {
struct AnimateObject;
}

/// Implements the commands of the scene. The constructor registers their effects: see `CommandEffects`.
class SceneCommands {
 public:
  explicit SceneCommands(std::shared_ptr<Scene> scene);

  /// Returns the objects that the commands of a state add. Also requests their resources if `requests` isn't
  /// null.
  std::vector<Scene::PreparedObject> PrepareObjects(const CommandList& commands,
                                                    IResourceRequests* requests) const;
  /// Adds the effect of a command to the timeline. Returns false if it isn't a command of the scene.
  bool TryAddToTimeline(CommandTimeline& timeline, const CommandPtr& command, IResources& resources) const;

 private:
  /// Passed to the effects of commands. Shares ownership of the scene, because the timeline can outlive the
  /// scene's other owners.
  struct Context {
    std::shared_ptr<Scene> scene;
    IResources& resources;
  };

  /// The effects of the commands that `RegisterObjectCommands` registers.
  struct ObjectEffects;

  void RegisterObjectCommands();
  void RegisterObjectAnimationCommands();
  void RegisterCameraCommands();
  static void AddAnimation(const std::shared_ptr<Commands::Scene2D::AnimateObject>& command,
                           CommandTimeline& timeline, const Context& context);

  template <class CommandType, class CommandHandler>
  void RegisterCommandHandler(CommandHandler handler);
  template <class CommandType, class Effect>
  void RegisterInstantEffect(Effect effect);
  template <class CommandType, class Effect>
  void RegisterInterpolatedEffect(Effect effect, int reapplyOrder = 0);
  template <class CommandType, class Effect>
  void RegisterContinuousEffect(Effect effect, int reapplyOrder);
  template <class CommandType>
  void RegisterCreateObjectCommand(const char* idPrefix);

  std::shared_ptr<Scene> scene;
  CommandEffects effects;
};

}  // namespace Plotvane
