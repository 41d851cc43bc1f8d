#include "api/DeviceId.h"

#include "base/Codecs.h"
#include "base/Random.h"

namespace Plotvane::DeviceId {
namespace {

constexpr const char* UuidSetting = "uuid";
constexpr const char* GuidSetting = "guid";

std::string GetOrCreate(Settings& settings, const char* settingName) {
  std::string id = settings.GetString(settingName);
  if (id.empty()) {
    id = NewGuid();
    std::erase(id, '-');
    settings.SetString(settingName, id);
    settings.Flush();
  }
  return id;
}

}  // namespace

std::string GetUuid(const Settings& settings) {
  return settings.GetString(UuidSetting);
}
std::string GetGuid(const Settings& settings) {
  return settings.GetString(GuidSetting);
}
std::string GetOrCreateUuid(Settings& settings) {
  return GetOrCreate(settings, UuidSetting);
}
std::string GetOrCreateGuid(Settings& settings) {
  return GetOrCreate(settings, GuidSetting);
}

std::string GetOrCreateDebugUUID(Settings& settings, std::string_view suffix) {
  return Md5Hex(AsBytes(GetOrCreateUuid(settings).append(suffix)));
}

}  // namespace Plotvane::DeviceId
