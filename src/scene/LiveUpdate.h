#pragma once

#include <functional>
#include <memory>
#include <optional>
#include <string>
#include <vector>

#include "scene/SceneCommands.h"

namespace Plotvane {

class ResourceSet;

/// Applies changed descriptions of objects to the running scene, for tools that edit stories. Objects that
/// were only moved are updated immediately. Others keep their appearance until all files of the new
/// descriptions are loaded. The story is paused until then.
class LiveUpdate {
 public:
  LiveUpdate(std::shared_ptr<Scene> scene, const SceneCommands& sceneCommands)
      : scene(std::move(scene)), sceneCommands(sceneCommands) {}

  /// Starts an update. If a state is being prepared or an earlier update is still loading files, the new
  /// update waits until that has finished. Only one update can wait: a newer one replaces it.
  ///
  /// `onFinish` may be empty. It is called when this update has finished or, if the update was replaced, when
  /// its replacement has finished.
  void Begin(NodeDescriptions descriptions, std::function<void()> onFinish);
  /// Must be called once per frame. Starts the pending update unless something is still being loaded.
  void StartPendingUpdateIfReady();
  /// Discards the pending update. Must be called when the scene switches to another chapter.
  void Cancel();
  /// Must be called when a state starts, with the commands and resources of the state.
  void OnStateStart(const CommandList& newCommands, IResources& newResources);

 private:
  /// An object that must be rebuilt, and its description before and after the update.
  struct ObjectToRebuild {
    std::string objectID;
    NodeDescriptionPtr previous, updated;
  };

  bool CanStart() const;
  void StartPendingUpdate();
  void UpdateScene(NodeDescriptions descriptions);
  std::vector<ObjectToRebuild> UpdateObjectsInPlace();
  void LoadFilesAndRebuildObjects(std::vector<ObjectToRebuild> objectsToRebuild);
  void FinishUpdate(const std::vector<ObjectToRebuild>& objectsToRebuild);
  void RebuildObjects(const std::vector<ObjectToRebuild>& objectsToRebuild);
  /// Calls the `onFinish` callbacks of the current update.
  void NotifyFinished();

  std::shared_ptr<Scene> scene;
  const SceneCommands& sceneCommands;
  CommandList stateCommands;
  /// Null before the first state starts.
  ResourceSet* stateResources = nullptr;

  std::optional<NodeDescriptions> pendingDescriptions;
  /// The `onFinish` callbacks of the pending update and of the updates that it has replaced.
  std::vector<std::function<void()>> pendingCallbacks;
  /// The `onFinish` callbacks of the current update.
  std::vector<std::function<void()>> currentCallbacks;
  /// Exists while the files of the current update are being loaded. Resetting it cancels the update.
  std::shared_ptr<const void> loadingToken;
};

}  // namespace Plotvane
