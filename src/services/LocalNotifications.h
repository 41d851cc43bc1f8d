#pragma once

#include <string>

#include "services/ExternalServices.h"

namespace Plotvane {

/// Schedules notifications that remind the player of the game while it is closed or hidden.
class LocalNotifications {
 public:
  LocalNotifications(Notifications& notifications, const Clock& clock)
      : notifications(notifications), clock(clock) {}

  /// Shows the notification after the delay. Failures are only logged.
  void Schedule(int id, const std::string& text, const std::string& title, int delaySeconds);
  void Cancel(int id) { notifications.Cancel(id); }

 private:
  Result<> TrySchedule(const Notification& notification);

  Notifications& notifications;
  const Clock& clock;
  /// Whether `RegisterChannel` was called, even if it failed.
  bool wasChannelRegistered = false;
};

}  // namespace Plotvane
