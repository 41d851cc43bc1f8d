#include "api/DeviceInfo.h"

#include <cstdlib>
#include <fstream>

#include <sys/utsname.h>

namespace Plotvane::DeviceInfo {
namespace {

/// Returns the system's locale, such as "pt_BR.UTF-8". Empty if none is set.
std::string GetLocale() {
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
  return GetLocale().substr(0, 2);
}

std::string GetCountryCode() {
  const std::string locale = GetLocale();
  const std::size_t separator = locale.find('_');
  if (separator == std::string::npos || locale.size() < separator + 3) return "";
  return locale.substr(separator + 1, 2);
}

std::optional<std::string> GetDeviceName() {
  std::string productName;
  std::ifstream file("/sys/devices/virtual/dmi/id/product_name");
  if (std::getline(file, productName) && !productName.empty()) return productName;
  utsname system{};
  if (uname(&system) != 0) return std::nullopt;
  return std::string(system.sysname) + " " + system.machine;
}

}  // namespace Plotvane::DeviceInfo
