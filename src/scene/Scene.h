#pragma once

#include <map>
#include <memory>
#include <set>
#include <string>
#include <vector>

#include "scene/NodeFactories.h"
#include "scene/SceneObject.h"

namespace Plotvane {

/// The scene of a story: its layers, the objects on them and the camera.
class Scene {
 public:
  Scene(const SceneServices& services, NodeFactories factories)
      : services(services), factories(std::move(factories)) {}

  const SceneServices services;
  const NodeFactories factories;

  /// Maximum number of objects in a state. More objects wouldn't fit on any screen and would only reduce the
  /// frame rate.
  static constexpr std::size_t MaxObjects = 2000;

  /// An object that the next state's commands will add to the scene. `nodeIds`: the ids of all nodes that the
  /// object needs in that state.
  struct PreparedObject {
    std::string objectID;
    NodeDescriptionPtr description;
    ObjectVariables variables;
    std::set<std::string> nodeIds;
  };

  /// Removes all objects and sets up the layers of another chapter.
  void SetLayout(Drama::Scene2DData newLayout);
  /// Replaces the descriptions from which objects are built. Existing objects don't change.
  void SetObjectDescriptions(std::vector<NodeDescriptionPtr> newDescriptions);
  /// Whether `SetLayout` was called. The layout defines the layers and the descriptions of objects.
  bool IsLayoutLoaded() const { return layout.has_value(); }
  /// Returns null before the first call of `SetLayout`.
  const Drama::Scene2DData* Layout() const { return layout ? &*layout : nullptr; }
  /// Returns null if the layout has no description with this id.
  NodeDescriptionPtr FindDescription(const std::string& id) const;

  /// Prepares the scene for the next state: removes the objects that the state doesn't need, and creates the
  /// missing ones. All objects are hidden until the state's commands show them. Existing objects keep the
  /// nodes that the state needs. Also resets the camera and the tints of the layers.
  void ReplaceObjectsAndResetCamera(const std::vector<PreparedObject>& requiredObjects);

  /// Returns all objects in the order of their creation.
  const std::vector<std::unique_ptr<SceneObject>>& Objects() const { return objects; }
  /// Returns null if there is no object with this id.
  SceneObject* FindObject(const std::string& id) const;
  /// Creates a hidden object without nodes.
  SceneObject& CreateObject(const std::string& id);
  /// Resets an object, builds its nodes from the description and shows it in front of all others.
  /// Existing nodes are reused if they were built from the same description.
  void BuildAndShow(SceneObject& object, const NodeDescriptionPtr& description, IResources& resources);
  /// Changes some variables of an object and updates its nodes.
  void SetVariables(SceneObject& object, const ObjectVariables& changes, IResources& resources);
  /// Rebuilds an object's nodes from another description. The object keeps its position, variables and tint.
  void Rebuild(SceneObject& object, const NodeDescriptionPtr& description, IResources& resources);
  void BringToFront(SceneObject& object);
  /// Creates an object and shows it in front of all others. Does nothing if the id is already in use. Used by
  /// commands such as `Particles`, whose objects don't exist before the command runs.
  void CreateVisibleObject(const std::string& id, const NodeDescriptionPtr& description,
                           IResources& resources);

  /// Updates the colors of an object's nodes. Must be called when the tint of the object has changed.
  void ApplyColor(SceneObject& object);
  /// Updates the colors of all nodes on a layer. Must be called when the tint of the layer has changed.
  void ApplyColor(const SceneLayer& layer);

  void Update(float seconds);
  /// Notifies nodes whose visibility has changed. While the scene itself isn't visible, all of its nodes
  /// count as invisible.
  void UpdateVisibility(bool isSceneVisible);
  bool NeedsFloatRenderTarget() const;
  void Draw(Painter& painter) const;
  /// Returns the frontmost visible object at a point in world coordinates, or null.
  SceneObject* FindObjectAt(Vec2 point) const;
  /// Returns the object that receives a tap at a point in world coordinates, or null. If several clickable
  /// objects overlap there, this is the one that was created first, even if another one is in front of it.
  SceneObject* FindClickable(Vec2 point) const;

  struct Clickable {
    /// Id of the state or command to which a tap jumps.
    std::string target;
    /// In world coordinates. `Scene2D::Clickables` converts them to pixels.
    Rect bounds;
  };
  std::vector<Clickable> Clickables() const;

  /// Returns the size of the screen in pixels. Before the first frame, returns the design size.
  Vec2 ScreenSize() const;

  SceneCamera camera;

 private:
  void CreateOrUpdateNodes(SceneObject& object, IResources& resources);

  std::optional<Drama::Scene2DData> layout;
  std::map<std::string, NodeDescriptionPtr> descriptions;
  std::vector<std::unique_ptr<SceneObject>> objects;
  /// All objects, from back to front.
  std::vector<SceneObject*> drawOrder;
};

}  // namespace Plotvane
