#pragma once

#include <filesystem>
#include <optional>
#include <set>
#include <string>
#include <vector>

#include "skeletons/Model.h"
#include "storage/RecordTypes.h"

namespace Plotvane::Compile {

/// An animated character of the scene.
struct Character {
  /// Id of the node that shows the character.
  std::string id;
  Skeletons::ModelPtr model;
};

/// Reads the files of the character that a node shows. Returns no value for all other nodes. Throws if the
/// files are damaged or lack something that the node names, such as an animation.
std::optional<Character> ReadCharacter(const RecordTypes& types, const RecordType& type, const void* record,
                                       const std::filesystem::path& folder);

/// Returns the images that one of a character's files names. Empty if the file isn't an atlas.
std::set<std::string> GetCharacterImages(const std::filesystem::path& folder, const std::string& file);

/// Checks a node that changes the clothes or animation of a character: throws if the character lacks the
/// bone, slot, skin or animation. `characters` are those of the same object, and include the one that the
/// node names.
void CheckCharacterReferences(const RecordTypes& types, const RecordType& type, const void* record,
                              const std::vector<Character>& characters);

}  // namespace Plotvane::Compile
