#pragma once

#include <optional>
#include <string>

namespace Plotvane {

/// Information about the device and the application for the server. Nothing is cached.
namespace DeviceInfo {

std::string GetVersionName();
/// Two letters, such as "en". Empty if the system has no language setting.
std::string GetLanguage();
/// Two letters from the language setting, such as "BR" for "pt_BR". Empty if it doesn't contain a country.
std::string GetCountryCode();
std::optional<std::string> GetDeviceName();

}  // namespace DeviceInfo

}  // namespace Plotvane
