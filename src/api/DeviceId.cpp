#include "api/DeviceId.h"

#include "base/Codecs.h"
#include "base/Random.h"

namespace Plotvane::DeviceId {
namespace {

constexpr const char* Uuid = "uuid";
constexpr const char* Guid = "guid";

std::string GetOrCreate(Settings& settings, const char* name) {
  std::string id = settings.GetText(name);
  if (id.empty()) {
    id = NewGuid();
    std::erase(id, '-');
    settings.SetText(name, id);
    settings.Flush();
  }
  return id;
}

}  // namespace

std::string GetUuid(const Settings& settings) {
  return settings.GetText(Uuid);
}
std::string GetGuid(const Settings& settings) {
  return settings.GetText(Guid);
}
std::string GetOrCreateUuid(Settings& settings) {
  return GetOrCreate(settings, Uuid);
}
std::string GetOrCreateGuid(Settings& settings) {
  return GetOrCreate(settings, Guid);
}

std::string GetOrCreateDebugUUID(Settings& settings, std::string_view suffix) {
  return Md5Hex(AsBytes(GetOrCreateUuid(settings).append(suffix)));
}

}  // namespace Plotvane::DeviceId
