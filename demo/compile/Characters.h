#pragma once

#include <filesystem>
#include <optional>
#include <set>
#include <string>
#include <vector>

#include "skeletons/Model.h"
#include "storage/RecordTypes.h"

namespace Plotvane::Compile {

/// Somebody in the scene, as the character's own files tell.
struct Character {
  /// Of the node that shows it.
  std::string id;
  Skeletons::ModelPtr model;
};

/// None when the record is no node that shows a character. What the player would leave out is a mistake.
std::optional<Character> ReadCharacter(const RecordTypes& types, const RecordType& type, const void* record,
                                       const std::filesystem::path& folder);

/// The pictures that a character's file names, if it's one that does.
std::set<std::string> PicturesOfCharacter(const std::filesystem::path& folder, const std::string& file);

/// Nodes that dress a character or let it move name what its files must have. The character is there.
void CheckUse(const RecordTypes& types, const RecordType& type, const void* record,
              const std::vector<Character>& characters);

}  // namespace Plotvane::Compile
