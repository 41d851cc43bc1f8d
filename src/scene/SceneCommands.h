#pragma once

#include <memory>
#include <vector>

#include "engine/CommandEffects.h"
#include "scene/Scene.h"

namespace Plotvane {

/// What each of the scene's commands does: the constructor lists them. Their effect comes when the timeline
/// of their state reaches them; objects are looked up by id at that moment.
class SceneCommands {
 public:
  explicit SceneCommands(std::shared_ptr<Scene> scene);

  /// Returns the objects that the commands of a state add. Also requests their resources if `requests` isn't
  /// null.
  std::vector<Scene::PreparedObject> PrepareObjects(const CommandList& commands,
                                                    IResourceRequests* requests) const;
  /// False for a command that is not the scene's.
  bool Apply(CommandTimeline& timeline, const CommandPtr& command, IResources& resources) const;

 private:
  /// Where an effect acts. The timeline that keeps it may outlive all else.
  struct Site {
    std::shared_ptr<Scene> scene;
    IResources& resources;
  };

  void ListObjectCommands();
  void ListCameraCommands();

  // Ways to take effect. `act` gets the site, the object if the command names one (without it nothing
  // happens), and the command.

  /// `place` puts the command on the timeline by itself.
  template <class Kind, class Placing>
  void On(Placing place);
  template <class Kind, class Act>
  void Once(Act act);
  /// A change that takes the command's time: `act` also gets the part of the way that is done, and whether
  /// the change ends there. Without a time it is done at once.
  template <class Kind, class Act>
  void Gradually(Act act, int order = 0);
  /// `act` also gets the part of the time that has passed, at every moment anew.
  template <class Kind, class Act>
  void Throughout(Act act, int order);
  /// Puts something into the scene that the story gives no name: it bears `name` and the command's id.
  template <class Kind>
  void Place(const char* name);

  std::shared_ptr<Scene> scene;
  CommandEffects effects;
};

}  // namespace Plotvane
