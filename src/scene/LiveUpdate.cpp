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
  if (!scene->HasLayout()) return NotifyFinished();

  scene->SetObjectDescriptions(std::move(descriptions));
  std::vector<ObjectToRebuild> changedObjects = UpdateObjectsInPlace();
  // Each state (a section of the chapter) creates its objects when it starts. Before the first one, there is
  // nothing to rebuild.
  const bool hasCurrentState = stateResources != nullptr;
  if (hasCurrentState) {
    LoadFilesAndRebuildObjects(std::move(changedObjects));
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
  std::vector<ObjectToRebuild> remaining;
  for (const auto& object : scene->Objects()) {
    const NodeDescriptionPtr previous = object->description;
    const NodeDescriptionPtr updated = previous ? scene->FindDescription(previous->id) : nullptr;
    if (!updated) continue;
    if (scene->factories.TryUpdate(previous, updated, object->root.FindChild(updated->id))) {
      object->description = updated;
    } else {
      remaining.push_back({object->id, previous, updated});
    }
  }
  return remaining;
}

// Rebuilds edited objects of the scene as soon as the files that they need are loaded. The story is paused
// until then.
void LiveUpdate::LoadFilesAndRebuildObjects(std::vector<ObjectToRebuild> changedObjects) {
  // Request the files for all commands of the state: commands that haven't run yet may also add objects whose
  // descriptions have changed.
  CatchAndLog("preparation", [&] { sceneCommands.PrepareObjects(stateCommands, stateResources); });

  loadingToken = std::make_shared<char>();
  // The callback owns the lock, so the story stays paused until the callback has run or is discarded.
  const auto onLoaded = [this, changedObjects = std::move(changedObjects),
                         token = std::weak_ptr(loadingToken),
                         pauseLock = scene->services.engine.PauseClock()] {
    const bool isCanceled = token.expired();
    if (!isCanceled) FinishUpdate(changedObjects);
  };
  stateResources->Load(onLoaded);
}

// Called when all files that the edited objects need are loaded.
void LiveUpdate::FinishUpdate(const std::vector<ObjectToRebuild>& changedObjects) {
  loadingToken.reset();
  // Don't rebuild the objects if the next state is being prepared: it has taken over the loaded files, and
  // builds its objects itself.
  if (!scene->services.engine.IsPreparing()) RebuildObjects(changedObjects);
  NotifyFinished();
}

void LiveUpdate::RebuildObjects(const std::vector<ObjectToRebuild>& changedObjects) {
  for (const ObjectToRebuild& changed : changedObjects) {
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
