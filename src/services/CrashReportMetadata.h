#pragma once

#include <string>
#include <string_view>

#include "services/ExternalServices.h"

namespace Plotvane {

/// Adds information to crash reports: the player, and short codes for what the application is doing.
class CrashReportMetadata {
 public:
  explicit CrashReportMetadata(CrashReports& reports) : reports(reports) {}

  /// The server's id of the player.
  void SetUserId(std::string_view value) { SetValue("userID", value); }
  void SetScreen(std::string_view value) { SetValue("ui", value); }
  void SetSuspend(std::string_view value) { SetValue("suspend", value); }
  void SetAdNetwork(std::string_view value) { SetValue("ad", value); }
  void SetSignInState(std::string_view value) { SetValue("gpg", value); }
  void SetPushState(std::string_view value) { SetValue("push", value); }

  /// Truncates long values.
  void SetValue(const std::string& key, std::string_view value);

 private:
  CrashReports& reports;
};

}  // namespace Plotvane
