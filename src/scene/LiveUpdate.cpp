#include "scene/LiveUpdate.h"

#include <utility>

#include "engine/CatchAndLog.h"
#include "engine/ResourceSet.h"

namespace Plotvane {
namespace {

void CallAll(const std::vector<std::function<void()>>& callbacks) {
  for (const auto& callback : callbacks) callback();
}

}  // namespace

void LiveUpdate::Begin(NodeDescriptions descriptions, std::function<void()> onFinish) {
  pendingDescriptions = std::move(descriptions);
  if (onFinish) pendingCallbacks.push_back(std::move(onFinish));
  StartPendingUpdateIfReady();
}

void LiveUpdate::StartPendingUpdateIfReady() {
  if (pendingDescriptions && CanStart()) StartPendingUpdate();
}

bool LiveUpdate::CanStart() const {
  const bool isLoading = loadingToken != nullptr;
  // Don't start while the engine prepares the next state: it is still loading the files of the old
  // descriptions.
  return !isLoading && !scene->services.engine.IsPreparing();
}

void LiveUpdate::StartPendingUpdate() {
  NodeDescriptions descriptions = std::move(*pendingDescriptions);
  pendingDescriptions.reset();
  currentCallbacks = std::exchange(pendingCallbacks, {});
  if (scene->IsLayoutLoaded()) {
    UpdateScene(std::move(descriptions));
  } else {
    NotifyFinished();  // without a chapter, there is nothing to update
  }
}

// Replaces the descriptions from which the scene's objects are built, and updates the objects.
void LiveUpdate::UpdateScene(NodeDescriptions descriptions) {
  scene->SetObjectDescriptions(std::move(descriptions));
  std::vector<ObjectToRebuild> objectsToRebuild = UpdateObjectsInPlace();
  const bool hasStoryStarted = stateResources != nullptr;
  if (hasStoryStarted) {
    LoadFilesAndRebuildObjects(std::move(objectsToRebuild));
  } else {
    NotifyFinished();  // there are no objects yet
  }
}

void LiveUpdate::Cancel() {
  if (!pendingDescriptions) return;
  pendingDescriptions.reset();
  CallAll(std::exchange(pendingCallbacks, {}));
}

void LiveUpdate::OnStateStart(const CommandList& newCommands, IResources& newResources) {
  // A replay starts the same state again, so its commands and resources are unchanged.
  if (stateResources == &newResources) return;
  stateCommands = newCommands;
  stateResources = dynamic_cast<ResourceSet*>(&newResources);
  if (!loadingToken) return;
  // Cancel the update that is still loading files: the new state builds its objects from the new descriptions
  // anyway.
  loadingToken.reset();
  NotifyFinished();
}

// Applies the new descriptions to existing objects, if that is possible without rebuilding their nodes: for
// example, if an object was only moved. Returns the objects that must be rebuilt. Objects whose description
// was deleted stay as they are.
std::vector<LiveUpdate::ObjectToRebuild> LiveUpdate::UpdateObjectsInPlace() {
  std::vector<ObjectToRebuild> objectsToRebuild;
  for (const auto& object : scene->Objects()) {
    const NodeDescriptionPtr previous = object->description;
    const NodeDescriptionPtr updated = previous ? scene->FindDescription(previous->id) : nullptr;
    if (!updated) continue;
    if (scene->factories.TryUpdate(previous, updated, object->root.FindChild(updated->id))) {
      object->description = updated;
    } else {
      objectsToRebuild.push_back({object->id, previous, updated});
    }
  }
  return objectsToRebuild;
}

// Rebuilds edited objects of the scene as soon as the files that they need are loaded. The story is paused
// until then.
void LiveUpdate::LoadFilesAndRebuildObjects(std::vector<ObjectToRebuild> objectsToRebuild) {
  // Request the files for the whole current section of the story: commands that haven't run yet can also show
  // objects that have been edited.
  CatchAndLog("preparation", [&] { sceneCommands.PrepareObjects(stateCommands, stateResources); });

  // Resetting the token cancels the update.
  loadingToken = std::make_shared<char>();
  // The callback owns the pause lock, so the story stays paused until the callback has run or is discarded.
  stateResources->Load([this, objectsToRebuild = std::move(objectsToRebuild),
                        token = std::weak_ptr(loadingToken),
                        pauseLock = scene->services.engine.PauseClock()] {
    if (!token.expired()) FinishUpdate(objectsToRebuild);
  });
}

// Called when all files that the edited objects need are loaded.
void LiveUpdate::FinishUpdate(const std::vector<ObjectToRebuild>& objectsToRebuild) {
  loadingToken.reset();
  // Don't rebuild the objects if the next state is being prepared: it has taken over the loaded files, and
  // builds its objects itself.
  if (!scene->services.engine.IsPreparing()) RebuildObjects(objectsToRebuild);
  NotifyFinished();
}

void LiveUpdate::RebuildObjects(const std::vector<ObjectToRebuild>& objectsToRebuild) {
  for (const ObjectToRebuild& changed : objectsToRebuild) {
    SceneObject* object = scene->FindObject(changed.objectID);
    // The object may have been removed or built from another description in the meantime.
    if (!object || object->description != changed.previous) continue;
    CatchAndLog("object", [&] { scene->Rebuild(*object, changed.updated, *stateResources); });
  }
}

void LiveUpdate::NotifyFinished() {
  // Clear the list first, because a callback may begin another update.
  CallAll(std::exchange(currentCallbacks, {}));
}

}  // namespace Plotvane
