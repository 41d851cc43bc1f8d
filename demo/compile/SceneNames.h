#pragma once

#include <map>
#include <set>
#include <string>

#include "Characters.h"
#include "Layout.h"
#include "story/Command.h"

namespace Plotvane::Compile {

/// What the layout calls its things. The player passes over a command whose names it doesn't know; here that
/// is a mistake.
class SceneNames {
 public:
  SceneNames(const Layout& layout, const RecordTypes& types, const Assets& assets);

  /// What stands in the scene: descriptions by the objects that were made of them.
  using Objects = std::map<std::string, std::string, std::less<>>;
  void Check(const Command& command, const Objects& objects) const;
  /// Whether the object looks at that variable.
  bool HasVariable(const std::string& objectID, const std::string& name, const Objects& objects) const;
  /// Whether what is set there is read in the picture.
  bool ShowsText(const std::string& objectID, const std::string& variable, const Objects& objects) const;
  /// How far the anchor is to the right of its object.
  float AnchorX(const std::string& objectID, const std::string& anchor, const Objects& objects) const;
  /// From back to front.
  const std::vector<std::string>& Layers() const { return layers; }

 private:
  struct Thing {
    /// How far to the right of the thing they are.
    std::map<std::string, float> anchors;
    /// With the values that mean something; none when all do.
    std::map<std::string, std::set<std::string>> variables;
    std::vector<Character> characters;
    /// The variables that are shown as such.
    std::set<std::string> texts;
  };
  void AddThing(const NodeDescriptionPtr& description, const Layout& layout, const Assets& assets);
  const Thing& ThingOf(const std::string& objectID, const Objects& objects) const;
  void CheckLayer(const std::string& layer) const;

  const RecordTypes& types;
  std::vector<std::string> layers;
  std::map<std::string, Thing> things;
};

}  // namespace Plotvane::Compile
