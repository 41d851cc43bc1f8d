#pragma once

#include <memory>
#include <vector>

#include "engine/CommandEffects.h"
#include "scene/Scene.h"

namespace Plotvane {

/// Implements the commands of the scene. The constructor registers the effect of each command.
class SceneCommands {
 public:
  explicit SceneCommands(std::shared_ptr<Scene> scene);

  /// Returns the objects that the commands of a state add. Also requests their resources if `requests` isn't
  /// null.
  std::vector<Scene::PreparedObject> PrepareObjects(const CommandList& commands,
                                                    IResourceRequests* requests) const;
  /// Adds the effect of a command to the timeline. Returns false if it isn't a command of the scene.
  bool Apply(CommandTimeline& timeline, const CommandPtr& command, IResources& resources) const;

 private:
  /// Passed to the effects of commands. Owns the scene, because the timeline can outlive everything else.
  struct Context {
    std::shared_ptr<Scene> scene;
    IResources& resources;
  };

  void RegisterObjectCommands();
  void RegisterCameraCommands();

  // Each of these functions registers the commands of type `Kind`. `effect` is called with the context, the
  // object that the command names, if it names one, and the command. If the object doesn't exist, nothing
  // happens.

  /// The effect runs once, at the command's start time.
  template <class Kind, class Effect>
  void RegisterEvent(Effect effect);
  /// The effect runs in each frame of the command's duration. It also gets the eased progress, and whether
  /// this is the final step. Without a duration, only the final step runs. `order`: see
  /// `CommandTimeline::AddLerp`.
  template <class Kind, class Effect>
  void RegisterInterpolation(Effect effect, int order = 0);
  /// The effect runs in each frame of the command's duration, and also gets the progress from 0 to 1.
  template <class Kind, class Effect>
  void RegisterContinuous(Effect effect, int order);
  /// The command adds an object without naming it. The object's id is `idPrefix` and the id of the command.
  template <class Kind>
  void RegisterUnnamedObject(const char* idPrefix);
  /// `addEntries` adds all timeline entries of the command itself.
  template <class Kind, class AddEntries>
  void RegisterEntries(AddEntries addEntries);

  std::shared_ptr<Scene> scene;
  CommandEffects effects;
};

}  // namespace Plotvane
