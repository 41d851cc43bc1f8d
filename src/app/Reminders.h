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

  /// Tells the player in `delay` seconds that the tickets are refilled.
  void ScheduleTicketRefillNotification(int delay);
  /// Invites the player back after a week.
  void ScheduleWeeklyReminder();

 private:
  void Schedule(int id, const std::string& textKey, const std::string& titleKey, int delay);

  LocalNotifications& notifications;
  const LocalizedText& texts;
};

}  // namespace Plotvane
