#include "api/ApiSettings.h"

#include <nlohmann/json.hpp>

#include "base/Log.h"
#include "platform/files/Files.h"

namespace Plotvane {

std::optional<ApiSettings> ApiSettings::Load(const std::filesystem::path& file) {
  const std::optional<Bytes> bytes = Files::Read(file);
  if (!bytes) {
    Log::Error("There are no server settings at " + file.string());
    return std::nullopt;
  }
  const auto json = nlohmann::json::parse(bytes->begin(), bytes->end(), nullptr, false);
  ApiSettings settings;
  bool complete = json.is_object();
  ForEachField<ApiSettings>([&](const auto& field) {
    complete = complete && json.contains(field.name) && json[field.name].is_string();
    if (complete) settings.*field.member = json[field.name].template get<std::string>();
  });
  // Name and password of the player's account go to these addresses.
  if (!complete || !settings.apiUrl.starts_with("https://") || !settings.tokenUrl.starts_with("https://")) {
    Log::Error(file.string() + " lacks a server setting, or its addresses are not encrypted ones");
    return std::nullopt;
  }
  if (!settings.certificateAuthority.empty()) {
    settings.certificateAuthority = file.parent_path() / settings.certificateAuthority;
  }
  return settings;
}

}  // namespace Plotvane
