#pragma once

#include <optional>

#include "storage/BinarySerializer.h"
#include "story/Chapter.h"
#include "story/Scene2DData.h"

namespace Plotvane {

/// Reads chapters and scene layouts, including files of older versions. Skips records of unknown types.
/// Returns nothing if the file is missing or corrupt.
class DramaLoader {
 public:
  /// Placeholder for a command of an unknown type. It has no effect, but jumps to its id still work.
  struct MissingCommand : Command {};

  explicit DramaLoader(const RecordTypes& types) : types(types) {}

  std::optional<Chapter> LoadChapter(std::optional<ByteView> file) const;
  std::optional<Drama::Scene2DData> LoadScene2DData(std::optional<ByteView> file) const;

 private:
  const RecordTypes& types;
};

}  // namespace Plotvane
