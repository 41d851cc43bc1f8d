#include "story/DramaLoader.h"

#include "story/DramaData.h"

namespace Plotvane {

// Decodes a chapter, including files of older versions. Returns nothing if the file is missing or damaged.
std::optional<Chapter> DramaLoader::LoadChapter(std::optional<ByteView> file) const {
  if (!file) return std::nullopt;
  // Called for each type name in the file that isn't registered: some types had other names in older
  // versions, and newer versions may have added commands.
  const auto findUnregisteredType = [this](std::string_view storedName) -> const RecordType* {
    if (storedName == "Plotvane.Player.Storlume.Drama") return types.Find(typeid(Drama::DramaData));
    if (storedName == "Plotvane.Player.Storlume.Drama+Episode")
      return types.Find(typeid(Drama::DramaData::Episode));
    if (storedName == "Plotvane.Player.Storlume.Drama+Chapter")
      return types.Find(typeid(Drama::DramaData::Chapter));
    if (storedName.starts_with("Plotvane.Player.Commands.")) return types.Find(typeid(MissingCommand));
    return nullptr;
  };
  return BinarySerializer(types).Deserialize<Chapter>(*file, {.typeFactory = findUnregisteredType});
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
