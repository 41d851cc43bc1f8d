#pragma once

#include <map>
#include <set>
#include <string>
#include <vector>

#include "Characters.h"
#include "Layout.h"
#include "story/Command.h"

namespace Plotvane::Compile {

/// The names that scene.xml defines: objects with their anchors, variables and animations, and layers. Checks
/// the names in commands, since the engine ignores a command with an unknown name.
class SceneNames {
 public:
  SceneNames(const Layout& layout, const RecordTypes& types, const Assets& assets);

  /// The objects that are in the scene at some point: their ids, each with the id of its description in
  /// scene.xml.
  using SceneObjects = std::map<std::string, std::string, std::less<>>;

  void CheckCommand(const Command& command, const SceneObjects& objects) const;
  /// Whether the object is in the scene and its appearance depends on this variable.
  bool HasVariable(const std::string& objectID, const std::string& name, const SceneObjects& objects) const;
  /// Whether the object shows the value of this variable as text.
  bool IsTextVariable(const std::string& objectID, const std::string& name,
                      const SceneObjects& objects) const;
  /// Returns the distance of the anchor to the right of its object, 0 for unknown anchors.
  float GetAnchorX(const std::string& objectID, const std::string& anchor, const SceneObjects& objects) const;
  /// Returns the names of the layers from back to front.
  const std::vector<std::string>& GetLayers() const { return layers; }

 private:
  /// What commands can refer to in an object of scene.xml.
  struct ObjectNames {
    /// Anchors with their distance to the right of the object. It is 0 for anchors that move with a
    /// character.
    std::map<std::string, float> anchors;
    /// Variables with their valid values. The set is empty if any value is valid.
    std::map<std::string, std::set<std::string>> variables;
    std::set<std::string> textVariables;
    std::vector<Character> characters;
  };

  void AddNamesOfObject(const NodeDescriptionPtr& description, const Layout& layout, const Assets& assets);
  void CheckIsVisible(const RecordType& type, const void* record) const;
  void AddNamesOfNode(const RecordType& type, const void* record, const Assets& assets,
                      ObjectNames& names) const;
  const ObjectNames& GetNames(const std::string& objectID, const SceneObjects& objects) const;
  void CheckObjectExists(const std::string& descriptionID) const;
  void CheckLayer(const std::string& layer) const;
  void CheckAnchor(const std::string& objectID, const std::string& anchor, const SceneObjects& objects) const;
  void CheckAnimation(const std::string& objectID, const std::string& animation,
                      const SceneObjects& objects) const;
  void CheckVariables(const std::string& objectID, const std::map<std::string, std::string>& values,
                      const SceneObjects& objects) const;

  const RecordTypes& types;
  std::vector<std::string> layers;
  /// The names in each object, by the id of its description.
  std::map<std::string, ObjectNames> objectNames;
};

}  // namespace Plotvane::Compile
