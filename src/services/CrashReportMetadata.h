#pragma once

#include <string>
#include <string_view>

#include "services/ExternalServices.h"

namespace Plotvane {

// Short codes in crash reports, which show what the application was doing.

/// Values of `SetSuspend`: the current step of pausing or resuming the application.
namespace SuspendState {
constexpr std::string_view Running = "", PausedWithoutSave = "pn", Pausing = "ps", Paused = "pe",
                           Resuming = "us";
}
/// Values of `SetSignInState`: progress of the sign-in to the platform's game services. After a successful
/// sign-in, the value is the beginning of the player's id instead.
namespace SignInState {
constexpr std::string_view Initializing = "in", Initialized = "pr", SigningIn = "au", NoLocalUser = "ln",
                           Refused = "an", Failed = "ex";
}
/// Values of `SetPushState`: progress of the registration for push messages.
namespace PushState {
constexpr std::string_view Initializing = "in", Checked = "cw", Listening = "rd", TokenReceived = "tr",
                           Subscribed = "st";
/// If a step fails, the value is one of these prefixes, followed by the reason.
constexpr const char *UnavailablePrefix = "er ", *ErrorPrefix = "ex ";
}  // namespace PushState

/// Adds information to crash reports: the player, and what the application is doing.
class CrashReportMetadata {
 public:
  explicit CrashReportMetadata(CrashReports& reports) : reports(reports) {}

  /// The player's id on the server.
  void SetUserId(std::string_view userId) { SetValue("userID", userId); }
  void SetScreen(std::string_view screenName) { SetValue("ui", screenName); }
  void SetSuspend(std::string_view suspendState) { SetValue("suspend", suspendState); }
  void SetAdNetwork(std::string_view networkName) { SetValue("ad", networkName); }
  void SetSignInState(std::string_view signInState) { SetValue("gpg", signInState); }
  void SetPushState(std::string_view pushMessagingState) { SetValue("push", pushMessagingState); }

  /// Truncates long values.
  void SetValue(const std::string& key, std::string_view value);

 private:
  CrashReports& reports;
};

}  // namespace Plotvane
