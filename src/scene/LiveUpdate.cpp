#include "scene/LiveUpdate.h"

#include <utility>

#include "engine/CatchAndLog.h"
#include "engine/ResourceSet.h"

namespace Plotvane {

void LiveUpdate::Begin(NodeDescriptions descriptions, std::function<void()> newOnFinish) {
  waiting = std::move(descriptions);
  if (newOnFinish) onFinish.push_back(std::move(newOnFinish));
  Update();
}

void LiveUpdate::SetState(const CommandList& newCommands, IResources& newResources) {
  // Comes again whenever the state is replayed.
  if (resources == &newResources) return;
  commands = newCommands;
  resources = dynamic_cast<ResourceSet*>(&newResources);
  // Nothing is left of what was to be rebuilt.
  if (std::exchange(loading, nullptr)) Finish();
}

void LiveUpdate::Update() {
  // A state that is being prepared has asked for the files of the old descriptions.
  if (!waiting || loading || scene->services.engine.IsPreparing()) return;
  NodeDescriptions descriptions = *std::exchange(waiting, std::nullopt);
  if (!scene->Layout()) return Finish();
  scene->SetDescriptions(std::move(descriptions));
  const std::vector<Change> changes = UpdateInPlace();
  if (!resources) return Finish();
  // Also for what the state is still to add.
  CatchAndLog("preparation", [&] { sceneCommands.PrepareObjects(commands, resources); });
  loading = std::make_shared<char>();
  resources->Load([this, changes, mine = std::weak_ptr(loading), hold = scene->services.engine.PauseClock()] {
    if (mine.expired()) return;
    loading.reset();
    // The next state has taken the files, and builds its objects itself.
    if (!scene->services.engine.IsPreparing()) Rebuild(changes);
    Finish();
  });
}

void LiveUpdate::Cancel() {
  if (std::exchange(waiting, std::nullopt) && !loading) Finish();
}

std::vector<LiveUpdate::Change> LiveUpdate::UpdateInPlace() {
  std::vector<Change> others;
  for (const auto& object : scene->Objects()) {
    const NodeDescriptionPtr from = object->description;
    const NodeDescriptionPtr to = from ? scene->FindDescription(from->id) : nullptr;
    if (!to) continue;
    if (scene->factories.Update(from, to, object->root.FindChild(to->id))) {
      object->description = to;
    } else {
      others.push_back({object->id, from, to});
    }
  }
  return others;
}

void LiveUpdate::Rebuild(const std::vector<Change>& changes) {
  for (const Change& change : changes) {
    SceneObject* object = scene->FindObject(change.objectID);
    if (!object || object->description != change.from) continue;
    CatchAndLog("object", [&] { scene->Rebuild(*object, change.to, *resources); });
  }
}

void LiveUpdate::Finish() {
  for (const auto& call : std::exchange(onFinish, {})) call();
}

}  // namespace Plotvane
