#include "services/ServiceSettings.h"

#include <nlohmann/json.hpp>

#include "base/Log.h"
#include "platform/files/Files.h"

namespace Plotvane {

ServiceSettings ServiceSettings::Load(const std::filesystem::path& file) {
  const Bytes bytes = Files::Read(file).value_or(Bytes());
  const auto json = nlohmann::json::parse(bytes.begin(), bytes.end(), nullptr, false);
  if (!json.is_object()) Log::Warning("No services around the game: " + file.string() + " can't be read");
  ServiceSettings settings;
  ForEachField<ServiceSettings>([&](const auto& field) {
    const auto value = json.is_object() ? json.find(field.name) : json.end();
    if (value != json.end() && value->is_string())
      settings.*field.member = value->template get<std::string>();
  });
  return settings;
}

}  // namespace Plotvane
