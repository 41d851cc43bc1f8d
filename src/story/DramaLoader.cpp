#include "story/DramaLoader.h"

#include "story/DramaData.h"

namespace Plotvane {
namespace {

/// Finds the type for a stored name that isn't registered. Maps names from older versions to the current
/// types, and unknown commands to `MissingCommand`. Returns null for all other names: their records are
/// skipped.
const RecordType* FindUnregisteredType(const RecordTypes& types, std::string_view storedName) {
  if (storedName == "Plotvane.Player.Storlume.Drama") return types.Find(typeid(Drama::DramaData));
  if (storedName == "Plotvane.Player.Storlume.Drama+Episode")
    return types.Find(typeid(Drama::DramaData::Episode));
  if (storedName == "Plotvane.Player.Storlume.Drama+Chapter")
    return types.Find(typeid(Drama::DramaData::Chapter));
  const bool isCommand = storedName.starts_with("Plotvane.Player.Commands.");
  return isCommand ? types.Find(typeid(DramaLoader::MissingCommand)) : nullptr;
}

}  // namespace

// Decodes a chapter, including files of older versions. Returns nothing if the file is missing or corrupt.
std::optional<Chapter> DramaLoader::LoadChapter(std::optional<ByteView> file) const {
  if (!file) return std::nullopt;
  const auto findType = [this](std::string_view name) { return FindUnregisteredType(types, name); };
  return BinarySerializer(types).Deserialize<Chapter>(*file, {.typeFactory = findType});
}

std::optional<Drama::Scene2DData> DramaLoader::LoadScene2DData(std::optional<ByteView> file) const {
  if (!file) return std::nullopt;
  const auto findUnregisteredType = [this](std::string_view storedName) -> const RecordType* {
    const bool isOldName = storedName == "Plotvane.Player.Storlume.Scene2DData";
    return isOldName ? types.Find(typeid(Drama::Scene2DData)) : nullptr;
  };
  return BinarySerializer(types).Deserialize<Drama::Scene2DData>(*file,
                                                                 {.typeFactory = findUnregisteredType});
}

}  // namespace Plotvane
