#pragma once

#include <optional>

#include "storage/BinarySerializer.h"
#include "story/Chapter.h"
#include "story/Scene2DData.h"

namespace Plotvane {

/// Reads chapters and scene layouts, those of older builds too. What a file holds beyond what is known today
/// is left out; a file that can't be read to its end gives none.
class DramaLoader {
 public:
  /// Stands where a chapter has a command of an unknown kind: it does nothing, but jumps find its place.
  struct MissingCommand : Command {};

  explicit DramaLoader(const RecordTypes& types) : types(types) {}

  std::optional<Chapter> LoadChapter(std::optional<ByteView> file) const;
  std::optional<Drama::Scene2DData> LoadScene2DData(std::optional<ByteView> file) const;

 private:
  const RecordTypes& types;
};

}  // namespace Plotvane
