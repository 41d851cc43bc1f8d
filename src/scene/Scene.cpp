#include "scene/Scene.h"

#include <algorithm>
#include <cmath>
#include <string_view>
#include <unordered_set>

#include "engine/CatchAndLog.h"
#include "scene/Imposter.h"

namespace Plotvane {
namespace {

/// Returns how strongly the camera moves a layer. A factor close to 1 is rounded to exactly 1: otherwise, the
/// layer would drift apart from the layers with the factor 1 when the camera moves.
float ParallaxFactorOf(const LayerDescription& description) {
  const float factor = description.influence;
  const bool differsFromOne = std::abs(factor - 1) > 0.01F;
  return differsFromOne ? factor : 1;
}

}  // namespace

// Removes all objects, and sets up the layers and the camera for another chapter.
void Scene::SetLayout(Drama::Scene2DData newLayout) {
  drawOrder.clear();
  objects.clear();
  layout = std::move(newLayout);
  std::vector<SceneLayer> layers;
  for (const LayerDescription& description : layout->layers) {
    if (description.name.empty()) continue;
    SceneLayer& layer = layers.emplace_back(description.name);
    layer.parallaxFactor = ParallaxFactorOf(description);
  }
  camera = SceneCamera(layout->width, layout->height, std::move(layers));
  SetObjectDescriptions(layout->descriptions);
}

void Scene::SetObjectDescriptions(std::vector<NodeDescriptionPtr> newDescriptions) {
  layout->descriptions = std::move(newDescriptions);
  descriptions.clear();
  for (const auto& description : layout->descriptions) {
    if (description && !description->id.empty()) descriptions[description->id] = description;
  }
}

NodeDescriptionPtr Scene::FindDescription(const std::string& id) const {
  const auto found = descriptions.find(id);
  return found == descriptions.end() ? nullptr : found->second;
}

// Prepares the scene for the next state of the story: removes the objects that the state doesn't need, and
// creates the missing ones. All objects are hidden until the state's commands show them. Also resets the
// camera and the tints of the layers.
void Scene::ReplaceObjectsAndResetCamera(const std::vector<PreparedObject>& requiredObjects) {
  std::unordered_set<std::string_view> usedIds;
  for (const PreparedObject& prepared : requiredObjects) usedIds.insert(prepared.objectID);
  std::erase_if(drawOrder, [&](const SceneObject* object) { return !usedIds.contains(object->id); });
  std::erase_if(objects, [&](const auto& object) { return !usedIds.contains(object->id); });

  for (const PreparedObject& prepared : requiredObjects) {
    if (SceneObject* object = FindObject(prepared.objectID)) {
      object->HideUntilAdded();
      object->root.PruneChildren(/*idsToKeep=*/prepared.nodeIds);
    } else {
      CreateObject(prepared.objectID);
    }
  }
  for (SceneLayer& layer : camera.Layers()) {
    layer.tint.Set({});
    ApplyColor(layer);
  }
  camera.MoveTo({});
}

SceneObject* Scene::FindObject(const std::string& id) const {
  const auto found = std::ranges::find(
      objects, id, [](const auto& object) -> auto& { return object->id; });
  return found == objects.end() ? nullptr : found->get();
}

SceneObject& Scene::CreateObject(const std::string& id) {
  SceneObject& object = *objects.emplace_back(std::make_unique<SceneObject>(id, camera));
  object.root.SetActive(false);
  drawOrder.push_back(&object);
  return object;
}

// Shows an object in front of all others. Objects are reused, so their earlier properties are reset.
void Scene::BuildAndShow(SceneObject& object, const NodeDescriptionPtr& description, IResources& resources) {
  const bool canReuseNodes = description && object.description == description;
  if (canReuseNodes) {
    // Hide the nodes, so that their animations restart when `CreateOrUpdateNodes` shows them again.
    object.root.HideDescendants();
  } else {
    object.root.RemoveChildren();
  }
  object.description = description;
  object.ResetProperties();
  object.isAdded = true;
  object.SetVisible(true);
  BringToFront(object);
  CreateOrUpdateNodes(object, resources);
}

void Scene::SetVariables(SceneObject& object, const ObjectVariables& changes, IResources& resources) {
  for (const auto& [name, value] : changes) object.variables[name] = value;
  CreateOrUpdateNodes(object, resources);
}

void Scene::Rebuild(SceneObject& object, const NodeDescriptionPtr& description, IResources& resources) {
  object.root.RemoveChildren();
  object.description = description;
  CreateOrUpdateNodes(object, resources);
}

// Shows the nodes that the object's variables select, and hides all others. Creates missing nodes.
void Scene::CreateOrUpdateNodes(SceneObject& object, IResources& resources) {
  const Node* const visibleNodes[] = {
      factories.CreateNodeTree(object.description, object.variables, {object.root, resources, services})};
  object.root.HideAllExcept(visibleNodes);
  ApplyColor(object);
  object.root.SetVariables(object.variables);
  // Apply the current poses immediately: a snapshot of the scene may be taken before the next frame.
  object.root.Update(0);
}

void Scene::BringToFront(SceneObject& object) {
  const auto position = std::ranges::find(drawOrder, &object);
  std::rotate(position, position + 1, drawOrder.end());
}

void Scene::CreateVisibleObject(const std::string& id, const NodeDescriptionPtr& description,
                                IResources& resources) {
  if (FindObject(id) || objects.size() >= MaxObjects) return;
  SceneObject& object = CreateObject(id);
  object.root.SetActive(true);
  factories.CreateNodeTree(description, {}, {object.root, resources, services});
  object.root.Update(0);
}

void Scene::ApplyColor(SceneObject& object) {
  for (const SceneLayer& layer : camera.Layers()) {
    object.root.ApplyLayerColor(layer, layer.tint.Current() * object.tint.Current());
  }
}

void Scene::ApplyColor(const SceneLayer& layer) {
  for (const auto& object : objects)
    object->root.ApplyLayerColor(layer, layer.tint.Current() * object->tint.Current());
}

void Scene::Update(float seconds) {
  for (const auto& object : objects) {
    CatchAndLog("object", [&] { object->root.Update(seconds); });
  }
}

void Scene::UpdateVisibility(bool isSceneVisible) {
  for (const auto& object : objects)
    object->root.UpdateEffectiveVisibility(isSceneVisible && object->root.IsActive());
}

bool Scene::NeedsFloatRenderTarget() const {
  return std::ranges::any_of(objects, [](const auto& object) {
    return object->root.IsActive() && object->root.NeedsFloatRenderTarget();
  });
}

void Scene::Draw(Painter& painter) const {
  for (const SceneLayer& layer : camera.Layers()) {
    const Affine layerToWorld = camera.LayerToWorld(layer);
    for (const SceneObject* object : drawOrder) {
      if (object->root.IsActive()) object->root.Draw(painter, layer, layerToWorld);
      if (object->imposter) object->imposter->Draw(painter, layer, layerToWorld);
    }
  }
}

Vec2 Scene::ScreenSize() const {
  const FrameInput& frame = services.engine.CurrentInput();
  if (frame.screenWidth < 1 || frame.screenHeight < 1) return {camera.DesignWidth(), camera.DesignHeight()};
  return {static_cast<float>(frame.screenWidth), static_cast<float>(frame.screenHeight)};
}

SceneObject* Scene::FindObjectAt(Vec2 point) const {
  const auto found = std::find_if(drawOrder.rbegin(), drawOrder.rend(), [&](SceneObject* object) {
    return object->root.IsActive() && object->root.HitTest(point);
  });
  return found == drawOrder.rend() ? nullptr : *found;
}

SceneObject* Scene::FindClickable(Vec2 point) const {
  const auto found = std::ranges::find_if(objects, [&](const auto& object) {
    return object->clickTarget && object->root.IsActive() && object->root.HitTest(point);
  });
  return found == objects.end() ? nullptr : found->get();
}

std::vector<Scene::Clickable> Scene::Clickables() const {
  std::vector<Clickable> clickables;
  for (const auto& object : objects) {
    if (!object->clickTarget || !object->root.IsActive()) continue;
    const std::optional<Rect> bounds = object->root.GetBounds();
    if (bounds) clickables.push_back({*object->clickTarget, *bounds});
  }
  return clickables;
}

}  // namespace Plotvane
