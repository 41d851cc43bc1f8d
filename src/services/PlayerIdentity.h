#pragma once

#include <functional>
#include <optional>
#include <string>

#include "platform/files/LocalFileStore.h"
#include "platform/files/Settings.h"
#include "services/CrashReportMetadata.h"

namespace Plotvane {

/// Who the player is: two random identifiers, which are the name and password of the account on the server,
/// and the device's own account for games. The identifiers have two homes, the settings and the file "ug":
/// one may be lost without the account.
class PlayerIdentity {
 public:
  /// `gameServicesId` is how the game is known there; empty to do without.
  PlayerIdentity(Settings& settings, const LocalFileStore& files, PlatformGameServices& gameServices,
                 std::string gameServicesId, CrashReportMetadata& crashData);

  const std::string uuid, guid;

  /// Whether the next start will know the identifiers again. Each call tries anew to store what is not stored
  /// yet. While it says no, an account that is made now is lost with the end of the program.
  bool Store();

  /// `onFinished` gets the player's id in the device's account for games, or none.
  void SignIn(std::function<void(std::optional<std::string> playerId)> onFinished);

 private:
  static Settings& Restore(Settings& settings, const LocalFileStore& files);

  Settings& settings;
  const LocalFileStore& files;
  PlatformGameServices& gameServices;
  const std::string gameServicesId;
  CrashReportMetadata& crashData;
};

}  // namespace Plotvane
