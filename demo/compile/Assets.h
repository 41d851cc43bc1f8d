#pragma once

#include <filesystem>
#include <map>
#include <set>
#include <string>

#include "MediaFiles.h"
#include "Value.h"

namespace Plotvane::Compile {

/// The images, sounds, characters, effects and videos that a story can use. Finds and checks the files that
/// its commands and scene nodes need.
class Assets {
 public:
  /// Paths relative to the assets' folder.
  using FileNames = std::set<std::string>;

  Assets(const RecordTypes& types, std::filesystem::path folder) : folder(std::move(folder)), types(types) {}

  // All functions throw if a file is missing or can't be decoded.

  /// Returns the files that a value needs, including those of nested commands and nodes.
  FileNames GetFiles(const ValueType& type, const void* value) const;
  FileNames GetFiles(const RecordType& type, const void* record) const;
  /// Returns the file and those that it refers to itself, such as the images of a character.
  const FileNames& GetFiles(const std::string& name, FileKind kind) const;

  const std::filesystem::path folder;

 private:
  Visitor MakeFileCollector(FileNames& files) const;
  void AddFilesOfRecord(const RecordType& type, const void* record, FileNames& files) const;
  void AddFileInText(const std::string& text, FileNames& files) const;
  std::string SuggestFile(const std::string& name) const;
  FileNames GetCharacterFiles(const std::string& name) const;
  FileNames GetEffectImages(const std::string& name) const;
  void CheckEmitter(const std::string& bundle, const std::string& emitter) const;

  const RecordTypes& types;
  /// Results for files that were checked already.
  mutable std::map<std::pair<std::string, FileKind>, FileNames> cache;
};

}  // namespace Plotvane::Compile
