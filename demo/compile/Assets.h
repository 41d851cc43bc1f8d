#pragma once

#include <filesystem>
#include <map>
#include <set>
#include <string>

#include "MediaFiles.h"
#include "Value.h"

namespace Plotvane::Compile {

/// The pictures, sounds, characters, effects and videos that a story names.
class Assets {
 public:
  using Names = std::set<std::string>;

  Assets(const RecordTypes& types, std::filesystem::path folder) : folder(std::move(folder)), types(types) {}

  /// The files that a value needs. What isn't there or can't be read is a mistake.
  Names FilesOf(const ValueType& type, const void* value) const;
  Names FilesOf(const RecordType& type, const void* record) const;
  /// The file and those that it names itself.
  const Names& FilesOf(const std::string& name, Use use) const;

  const std::filesystem::path folder;

 private:
  Visitor CollectInto(Names& found) const;
  Names CharacterFiles(const std::string& name) const;
  Names EffectFiles(const std::string& name) const;
  void CheckEmitter(const std::string& bundle, const std::string& emitter) const;

  const RecordTypes& types;
  mutable std::map<std::pair<std::string, Use>, Names> known;
};

}  // namespace Plotvane::Compile
