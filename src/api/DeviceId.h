#pragma once

#include <string>
#include <string_view>

#include "platform/files/Settings.h"

/// The two random identifiers of this install, which are the name and password of the player's account: they
/// belong in no log. Kept in the settings under "uuid" and "guid".
namespace Plotvane::DeviceId {

/// Empty when there is none yet.
std::string GetUuid(const Settings& settings);
std::string GetGuid(const Settings& settings);

/// Made, and stored at once, on first use.
std::string GetOrCreateUuid(Settings& settings);
std::string GetOrCreateGuid(Settings& settings);

/// Another identity for trials: the same one for the same suffix.
std::string GetOrCreateDebugUUID(Settings& settings, std::string_view suffix);

}  // namespace Plotvane::DeviceId
