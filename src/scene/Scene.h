#pragma once

#include <map>
#include <memory>
#include <set>
#include <string>
#include <vector>

#include "scene/NodeFactories.h"
#include "scene/SceneObject.h"

namespace Plotvane {

/// The layers of a story's scene, the objects placed on them and the camera that looks at them.
class Scene {
 public:
  Scene(const SceneServices& services, NodeFactories factories)
      : services(services), factories(std::move(factories)) {}

  const SceneServices services;
  const NodeFactories factories;

  /// Limit for a state. No screen can show more objects, and more would only slow down the frames.
  static constexpr std::size_t MaxObjects = 2000;

  /// An object that the next state adds, and the ids of all nodes that the object uses there.
  struct PreparedObject {
    std::string objectID;
    NodeDescriptionPtr description;
    ObjectVariables variables;
    std::set<std::string> nodeIds;
  };

  /// Empties the scene and sets up its layers.
  void SetLayout(Drama::Scene2DData newLayout);
  /// Exchanges what can be added from now on.
  void SetDescriptions(std::vector<NodeDescriptionPtr> newDescriptions);
  /// Null as long as there is none.
  const Drama::Scene2DData* Layout() const { return layout ? &*layout : nullptr; }
  /// Null for an id that the layout does not describe.
  NodeDescriptionPtr FindDescription(const std::string& id) const;

  /// Keeps the objects that the next state uses, hidden until it adds them, and removes all others. Layers
  /// and camera return to rest.
  void StartState(const std::vector<PreparedObject>& plans);

  /// In the order in which they came.
  const std::vector<std::unique_ptr<SceneObject>>& Objects() const { return objects; }
  SceneObject* FindObject(const std::string& id) const;
  /// A hidden object without nodes.
  SceneObject& CreateObject(const std::string& id);
  /// Shows the object in front of all others, at rest, built from the description. Nodes that it has from the
  /// same description stay.
  void AddObject(SceneObject& object, const NodeDescriptionPtr& description, IResources& resources);
  void SetVariables(SceneObject& object, const ObjectVariables& changes, IResources& resources);
  /// Lets the object be what the description says, wherever it stands and whatever the story has made of it.
  void Rebuild(SceneObject& object, const NodeDescriptionPtr& description, IResources& resources);
  void BringToFront(SceneObject& object);
  /// Adds an object that the story can't address, in front of all others. Does nothing if the id exists.
  void AddUnnamedObject(const std::string& id, const NodeDescriptionPtr& description, IResources& resources);

  /// Passes the colours of the layers and of the object on to its nodes.
  void ApplyColor(SceneObject& object);
  /// The same for all objects and one layer.
  void ApplyColor(const SceneLayer& layer);

  void Update(float seconds);
  /// Notifies nodes whose visibility has changed. If `isShown` is false, all nodes are invisible.
  void UpdateVisibility(bool isShown);
  bool NeedsFloatTarget() const;
  void Draw(Painter& painter) const;
  /// The foremost object that is seen at that point of the world.
  SceneObject* FindObjectAt(Vec2 point) const;
  /// The object that takes a tap there.
  SceneObject* FindClickable(Vec2 point) const;
  /// An object that takes a tap, and where in the world it is seen.
  struct Clickable {
    std::string target;
    Rect bounds;
  };
  std::vector<Clickable> Clickables() const;

  /// In pixels; before the first frame, the size of the design.
  Vec2 ScreenSize() const;

  SceneCamera camera;

 private:
  std::optional<Drama::Scene2DData> layout;
  std::map<std::string, NodeDescriptionPtr> descriptions;
  std::vector<std::unique_ptr<SceneObject>> objects;
  /// The rearmost first.
  std::vector<SceneObject*> drawOrder;
};

}  // namespace Plotvane
