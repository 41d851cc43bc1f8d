#pragma once

#include <optional>
#include <string>

namespace Plotvane {

/// What the server is told of the device. Asked anew each time.
namespace DeviceInfo {

std::string GetVersionName();
/// Two letters, as in "en"; empty when the system names no language.
std::string GetLanguage();
/// Two letters, from the language settings; empty when these name no country.
std::string GetCountryCode();
std::optional<std::string> GetDeviceName();

}  // namespace DeviceInfo

}  // namespace Plotvane
