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

// Updates the running scene after its objects have been edited: replaces the descriptions from which the
// objects are built, and then updates the objects themselves.
void LiveUpdate::StartPendingUpdate() {
  NodeDescriptions descriptions = std::move(*pendingDescriptions);
  pendingDescriptions.reset();
  currentCallbacks = std::exchange(pendingCallbacks, {});
  // Before the first chapter is loaded, there is nothing to update.
  if (!scene->IsLayoutLoaded()) return NotifyFinished();

  scene->SetObjectDescriptions(std::move(descriptions));
  // Simple changes, such as a new position, are applied immediately. Objects with other changes must be
  // rebuilt.
  std::vector<ObjectToRebuild> objectsToRebuild = UpdateObjectsInPlace();
  // A state is a section of the chapter. Before the first one starts, the scene has no objects to rebuild.
  const bool hasCurrentState = stateResources != nullptr;
  if (hasCurrentState) {
    LoadFilesAndRebuildObjects(std::move(objectsToRebuild));
  } else {
    NotifyFinished();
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

// Updates the objects whose nodes can be kept, for example because they were only moved. Returns the objects
// that must be rebuilt. Objects that no longer have a description stay as they are.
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

  // If the update is canceled, the token is destroyed, and `onLoaded` does nothing.
  loadingToken = std::make_shared<char>();
  // The callback owns the lock, so the story stays paused until the callback has run or is discarded.
  const auto onLoaded = [this, objectsToRebuild = std::move(objectsToRebuild),
                         token = std::weak_ptr(loadingToken),
                         pauseLock = scene->services.engine.PauseClock()] {
    const bool isCanceled = token.expired();
    if (!isCanceled) FinishUpdate(objectsToRebuild);
  };
  stateResources->Load(onLoaded);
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
