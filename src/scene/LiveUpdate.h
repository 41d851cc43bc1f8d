#pragma once

#include <functional>
#include <memory>
#include <optional>
#include <string>
#include <vector>

#include "scene/SceneCommands.h"

namespace Plotvane {

class ResourceSet;

/// Applies changed descriptions to the running scene, for tools that edit stories. Objects that were only
/// moved change at once. Others keep their look until all files of the new descriptions are loaded. The story
/// is paused until then.
class LiveUpdate {
 public:
  LiveUpdate(std::shared_ptr<Scene> scene, const SceneCommands& sceneCommands)
      : scene(std::move(scene)), sceneCommands(sceneCommands) {}

  /// Starts an update. If a state is being prepared or an earlier update is still loading files, the new one
  /// waits, and replaces another one that is waiting. `onFinish` may be empty. It is called when this update
  /// ends or, if it is replaced, when the later one ends.
  void Begin(NodeDescriptions descriptions, std::function<void()> onFinish);
  /// Starts a waiting update if that is possible now. Must be called once per frame.
  void Update();
  /// Discards a waiting update, because the scene has got the descriptions of another chapter.
  void Cancel();
  /// Must be called when a state starts, with the commands and resources of the state.
  void SetState(const CommandList& newCommands, IResources& newResources);

 private:
  /// An object that must be built again, and its description before and after the update.
  struct ObjectChange {
    std::string objectID;
    NodeDescriptionPtr previous, updated;
  };

  std::vector<ObjectChange> UpdateInPlace();
  void LoadAndRebuild(std::vector<ObjectChange> changes);
  void Rebuild(const std::vector<ObjectChange>& changes);
  /// Calls the callbacks of the current update.
  void NotifyFinished();

  std::shared_ptr<Scene> scene;
  const SceneCommands& sceneCommands;
  /// Commands and resources of the current state.
  CommandList commands;
  ResourceSet* resources = nullptr;

  std::optional<NodeDescriptions> waitingDescriptions;
  /// Callbacks of the waiting update and of those that it has replaced.
  std::vector<std::function<void()>> waitingCallbacks;
  /// Callbacks of the current update.
  std::vector<std::function<void()>> currentCallbacks;
  /// Exists while files are being loaded. Releasing it cancels the update: the objects aren't rebuilt when
  /// the files have loaded.
  std::shared_ptr<void> loadToken;
};

}  // namespace Plotvane
