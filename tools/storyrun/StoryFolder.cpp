#include "StoryFolder.h"

#include <fstream>

#include "platform/files/Files.h"
#include "storage/BinarySerializer.h"
#include "story/AppData.h"

using namespace Plotvane;

std::optional<StoryFolder> StoryFolder::Read(const std::filesystem::path& folder, const RecordTypes& types) {
  const auto bytes = Files::Read(folder / "drama.dat");
  if (!bytes) return {};
  auto data = BinarySerializer(types).Deserialize<Data::DramaData>(*bytes);
  if (!data || !data->drama || data->drama->episodes.empty()) return {};
  StoryFolder story{std::move(*data->drama), {}};
  std::ifstream products(folder / "products.txt");
  std::string id;
  for (int price = 0; products >> id >> price;) story.prices[id] = price;
  return story;
}
