#include "story/DramaLoader.h"

#include "story/DramaData.h"

namespace Plotvane {

std::optional<Chapter> DramaLoader::LoadChapter(std::optional<ByteView> file) const {
  if (!file) return std::nullopt;
  const auto rename = [this](std::string_view storedName) -> const RecordType* {
    if (storedName == "Plotvane.Player.Storlume.Drama") return types.Find(typeid(Drama::DramaData));
    if (storedName == "Plotvane.Player.Storlume.Drama+Episode")
      return types.Find(typeid(Drama::DramaData::Episode));
    if (storedName == "Plotvane.Player.Storlume.Drama+Chapter")
      return types.Find(typeid(Drama::DramaData::Chapter));
    return storedName.starts_with("Plotvane.Player.Commands.") ? types.Find(typeid(MissingCommand)) : nullptr;
  };
  return BinarySerializer(types).Deserialize<Chapter>(*file, {.typeFactory = rename});
}

std::optional<Drama::Scene2DData> DramaLoader::LoadScene2DData(std::optional<ByteView> file) const {
  if (!file) return std::nullopt;
  const auto rename = [this](std::string_view storedName) -> const RecordType* {
    return storedName == "Plotvane.Player.Storlume.Scene2DData" ? types.Find(typeid(Drama::Scene2DData))
                                                                : nullptr;
  };
  return BinarySerializer(types).Deserialize<Drama::Scene2DData>(*file, {.typeFactory = rename});
}

}  // namespace Plotvane
