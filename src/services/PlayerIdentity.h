#pragma once

#include <functional>
#include <optional>
#include <string>

#include "platform/files/LocalFileStore.h"
#include "platform/files/Settings.h"
#include "services/CrashReportMetadata.h"

namespace Plotvane {

/// The player's account. Two random ids are its user name and password on the game's server. They are stored
/// twice, in the settings and in the file "ug", so that the account isn't lost with one of them. Also signs
/// in to the platform's game services.
class PlayerIdentity {
 public:
  /// `gameServicesId`: the game's id in the platform's game services. If empty, they aren't used.
  PlayerIdentity(Settings& settings, const LocalFileStore& files, PlatformGameServices& gameServices,
                 std::string gameServicesId, CrashReportMetadata& crashData);

  /// The user name and the password of the player's account, named like the settings that store them.
  const std::string uuid, guid;

  /// Stores the credentials if they aren't stored yet. If that fails, returns false, and no account should be
  /// created: it would be lost when the program ends.
  bool StoreCredentials();

  using SignInCallback = std::function<void(std::optional<std::string> playerId)>;
  /// Signs in to the platform's game services. Calls `onFinished` with the player's id, or without a value if
  /// the sign-in fails.
  void SignIn(SignInCallback onFinished);

 private:
  /// Whether this game is configured to use the platform's game services.
  bool UsesPlatformGameServices() const { return !gameServicesId.empty(); }
  void InitializePlatformGameServices();
  void FinishSignIn(bool success, const SignInCallback& onFinished);

  Settings& settings;
  const LocalFileStore& files;
  PlatformGameServices& gameServices;
  const std::string gameServicesId;
  CrashReportMetadata& crashData;
};

}  // namespace Plotvane
