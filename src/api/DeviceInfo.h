#pragma once

#include <optional>
#include <string>

namespace Plotvane {

/// What the server is told of the device. Asked anew each time.
namespace DeviceInfo {

std::string GetVersionName();
/// Two letters, as in "en"; empty when the system names no language.
std::string GetLanguage();
/// Two letters, from the language settings; none when these name no country.
std::optional<std::string> GetCountryCode();
std::optional<std::string> GetDeviceName();

}  // namespace DeviceInfo

}  // namespace Plotvane
