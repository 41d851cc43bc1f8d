#pragma once

#include <functional>
#include <memory>
#include <optional>
#include <string>
#include <vector>

#include "scene/SceneCommands.h"

namespace Plotvane {

class ResourceSet;

/// Brings what stands in the scene in line with new descriptions while the story plays: what has only moved
/// moves, and the rest keeps its look until all files of the new one are there. The story waits for these.
class LiveUpdate {
 public:
  LiveUpdate(std::shared_ptr<Scene> scene, const SceneCommands& sceneCommands)
      : scene(std::move(scene)), sceneCommands(sceneCommands) {}

  /// `onFinish` may be empty. What was asked for before and could not begin yet is passed over, and finishes
  /// together with this.
  void Begin(NodeDescriptions descriptions, std::function<void()> onFinish);
  /// Begins what could not begin before.
  void Update();
  /// The scene gets descriptions of its own: what could not begin yet is passed over for good.
  void Cancel();
  /// What the scene shows from now on, and with which files.
  void SetState(const CommandList& newCommands, IResources& newResources);

 private:
  struct Change {
    std::string objectID;
    NodeDescriptionPtr from, to;
  };

  /// Names the objects that have to be built anew.
  std::vector<Change> UpdateInPlace();
  void Rebuild(const std::vector<Change>& changes);
  void Finish();

  std::shared_ptr<Scene> scene;
  const SceneCommands& sceneCommands;
  CommandList commands;
  ResourceSet* resources = nullptr;

  std::optional<NodeDescriptions> waiting;
  std::vector<std::function<void()>> onFinish;
  /// There while files are on their way.
  std::shared_ptr<void> loading;
};

}  // namespace Plotvane
