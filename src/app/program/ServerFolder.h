#pragma once

#include <string>

#include "api/ApiSettings.h"

namespace Plotvane {

/// Returns the application name for `Folders::ForUser`. Name and password of the player's account are stored
/// in the data folder, so each server has its own: a server from somebody else's settings file must not
/// receive the player's account of another server. `defaultServer` is the one that ships with the
/// application.
std::string GetServerFolderName(const ApiSettings& server, const ApiSettings& defaultServer);

}  // namespace Plotvane
