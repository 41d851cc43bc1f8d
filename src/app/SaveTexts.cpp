#include "app/SaveTexts.h"

#include <map>

#include <nlohmann/json.hpp>

#include "base/Codecs.h"

namespace Plotvane::SaveTexts {
namespace {

using Json = nlohmann::ordered_json;
using Variables = std::map<std::string, std::string>;

void ReadMember(const Json& json, std::optional<std::string>& text) {
  if (!json.is_null()) text = json.get<std::string>();
}
void ReadMember(const Json& json, Variables& variables) {
  if (!json.is_null()) variables = json.get<Variables>();
}

}  // namespace

std::string Write(const SaveData& save) {
  Json json = Json::object();
  ForEachField<SaveData>([&](const auto& field) {
    Json& member = json[std::string(field.name)];
    const auto& value = save.*field.member;
    if constexpr (requires { value.value(); }) {
      if (value) member = *value;
    } else {
      member = value;
    }
  });
  return json.dump(-1, ' ', false, Json::error_handler_t::replace);
}

std::optional<SaveData> Read(const std::string& text) {
  try {
    const Json json = Json::parse(text);
    SaveData save;
    ForEachField<SaveData>([&](const auto& field) {
      if (const auto found = json.find(std::string(field.name)); found != json.end())
        ReadMember(*found, save.*field.member);
    });
    // Who doesn't tell what was decided before the chapter loses nothing of it.
    if (!json.contains("variablesInit")) save.variablesInit = save.variables;
    const bool hasPlace = !save.episodeId.value_or("").empty() && !save.chapterId.value_or("").empty();
    return hasPlace ? std::optional(save) : std::nullopt;
  } catch (const Json::exception&) {
    return std::nullopt;
  }
}

std::string Digest(const std::string& text) {
  const std::optional<SaveData> save = Read(text);
  return Md5Hex(AsBytes(save ? Write(*save) : text));
}

void ReadLegacyVariables(const std::string& text, SaveData& save) {
  const Json json = Json::parse(text, nullptr, false);
  if (!json.is_object()) return;
  Variables variables;
  const auto visit = [&](const char* member, const auto& take) {
    if (const auto map = json.find(member); map != json.end() && map->is_object())
      for (const auto& [name, value] : map->items()) take(name, value);
  };
  visit("svar", [&](const std::string& name, const Json& value) {
    if (value.is_string()) variables[name] = value.get<std::string>();
  });
  visit("fvar", [&](const std::string& name, const Json& value) {
    if (value.is_number()) variables[name] = DecimalText(value.get<float>());
  });
  save.variables = save.variablesInit = variables;
}

}  // namespace Plotvane::SaveTexts
