#include "api/DeviceInfo.h"

#include <cstdlib>
#include <fstream>

#include <sys/utsname.h>

namespace Plotvane::DeviceInfo {
namespace {

/// As in "pt_BR.UTF-8"; empty when the system names none.
std::string Locale() {
  for (const char* name : {"LC_ALL", "LC_MESSAGES", "LANG"}) {
    const char* value = std::getenv(name);
    if (value && *value) return value;
  }
  return "";
}

}  // namespace

std::string GetVersionName() {
  return PLOTVANE_VERSION;
}

std::string GetLanguage() {
  return Locale().substr(0, 2);
}

std::string GetCountryCode() {
  const std::string locale = Locale();
  const std::size_t country = locale.find('_');
  if (country == std::string::npos || locale.size() < country + 3) return "";
  return locale.substr(country + 1, 2);
}

std::optional<std::string> GetDeviceName() {
  std::string name;
  std::ifstream model("/sys/devices/virtual/dmi/id/product_name");
  if (std::getline(model, name) && !name.empty()) return name;
  utsname system{};
  if (uname(&system) != 0) return std::nullopt;
  return std::string(system.sysname) + " " + system.machine;
}

}  // namespace Plotvane::DeviceInfo
