#pragma once

#include <filesystem>
#include <set>
#include <string>

#include "Value.h"

namespace Plotvane::Compile {

/// The pictures, sounds, characters, effects and videos that a story names.
class Assets {
 public:
  using Names = std::set<std::string>;

  Assets(const RecordTypes& types, std::filesystem::path folder) : types(types), folder(std::move(folder)) {}

  /// The files that a value needs. What isn't there is a mistake.
  Names FilesOf(const ValueType& type, const void* value) const;
  Names FilesOf(const RecordType& type, const void* record) const;

 private:
  Visitor CollectInto(Names& found) const;
  void AddCharacter(const std::string& name, Names& found) const;
  void AddEffect(const std::string& name, Names& found) const;
  void CheckEmitter(const std::string& bundle, const std::string& emitter) const;

  const RecordTypes& types;
  const std::filesystem::path folder;
};

}  // namespace Plotvane::Compile
