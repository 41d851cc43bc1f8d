#pragma once

#include <string>
#include <string_view>

#include "platform/files/Settings.h"

/// The two random ids of this installation. They are the name and password of the player's account, so they
/// must never be logged. Stored in the settings as "uuid" and "guid".
namespace Plotvane::DeviceId {

/// Returns an empty string if the id doesn't exist yet.
std::string GetUuid(const Settings& settings);
std::string GetGuid(const Settings& settings);

/// Creates and stores the id if it doesn't exist yet.
std::string GetOrCreateUuid(Settings& settings);
std::string GetOrCreateGuid(Settings& settings);

/// Returns the id of a separate test account, which is derived from this installation's id and `suffix`.
std::string GetOrCreateDebugUUID(Settings& settings, std::string_view suffix);

}  // namespace Plotvane::DeviceId
