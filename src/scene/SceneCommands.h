#pragma once

#include <memory>

#include "base/Random.h"
#include "engine/CommandTimeline.h"
#include "scene/Scene.h"
#include "story/Command.h"

namespace Plotvane {

/// Gives the scene's commands their place on the timeline of the state that is being prepared. Their effect
/// comes when the timeline reaches them; objects are looked up by id at that moment.
class SceneCommands {
 public:
  SceneCommands(std::shared_ptr<Scene> scene, Random& random) : scene(std::move(scene)), random(random) {}

  /// False for a command that is not the scene's.
  bool Apply(CommandTimeline& timeline, const CommandPtr& command, IResources& resources) const;

 private:
  std::shared_ptr<Scene> scene;
  Random& random;
};

}  // namespace Plotvane
