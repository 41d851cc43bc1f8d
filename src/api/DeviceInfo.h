#pragma once

#include <optional>
#include <string>

namespace Plotvane {

/// Information about the device and the application, which is sent to the server.
namespace DeviceInfo {

std::string GetVersionName();
/// Two-letter language code, such as "en". Empty if the system has no language setting.
std::string GetLanguage();
/// Two-letter country code of the system's locale, such as "BR" for "pt_BR". Empty if it has none.
std::string GetCountryCode();
std::optional<std::string> GetDeviceName();

}  // namespace DeviceInfo

}  // namespace Plotvane
