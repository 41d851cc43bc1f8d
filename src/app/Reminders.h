#pragma once

#include <string>

#include "services/LocalNotifications.h"
#include "ui/common/LocalizedText.h"

namespace Plotvane {

/// Notifications for a player who has left the game. Each replaces the one before of its kind, and needs the
/// server's texts.
class Reminders {
 public:
  Reminders(LocalNotifications& notifications, const LocalizedText& texts)
      : notifications(notifications), texts(texts) {}

  /// Tickets have come back, after so many seconds.
  void TellOfTickets(int delay);
  void AskBackInAWeek();

 private:
  void Schedule(int id, const std::string& textKey, const std::string& titleKey, int delay);

  LocalNotifications& notifications;
  const LocalizedText& texts;
};

}  // namespace Plotvane
