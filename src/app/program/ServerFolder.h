#pragma once

#include <string>

#include "api/ApiSettings.h"

namespace Plotvane {

/// Returns the name of the data folder for a server. The folder contains the name and password of the
/// player's account, so each server has its own: a server must not receive the credentials for another one.
/// `defaultServer` is the one that ships with the application.
std::string GetServerFolderName(const ApiSettings& server, const ApiSettings& defaultServer);

}  // namespace Plotvane
