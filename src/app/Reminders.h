#pragma once

#include <string>

#include "services/LocalNotifications.h"
#include "ui/common/LocalizedText.h"

namespace Plotvane {

/// Schedules notifications for players who have left the game. Each notification replaces the previous one of
/// the same kind. Does nothing until the server's texts are loaded.
class Reminders {
 public:
  Reminders(LocalNotifications& notifications, const LocalizedText& texts)
      : notifications(notifications), texts(texts) {}

  /// Notifies the player after `delaySeconds` that the tickets are refilled.
  void ScheduleTicketRefillNotification(int delaySeconds);
  /// Schedules a notification for a week from now that invites the player back.
  void ScheduleWeeklyReminder();

 private:
  void Schedule(int id, const std::string& textKey, const std::string& titleKey, int delaySeconds);

  LocalNotifications& notifications;
  const LocalizedText& texts;
};

}  // namespace Plotvane
