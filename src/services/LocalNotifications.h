#pragma once

#include <string>

#include "services/ExternalServices.h"

namespace Plotvane {

/// Reminds the player of the game while it is closed or out of sight.
class LocalNotifications {
 public:
  LocalNotifications(Notifications& notifications, const Clock& clock)
      : notifications(notifications), clock(clock) {}

  /// After that many seconds. Failures only reach the log.
  void Schedule(int id, const std::string& text, const std::string& title, int delay);
  void Cancel(int id) { notifications.Cancel(id); }

 private:
  Notifications& notifications;
  const Clock& clock;
  bool hasChannel = false;
};

}  // namespace Plotvane
