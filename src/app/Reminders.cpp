#include "app/Reminders.h"

namespace Plotvane {
namespace {

/// Notification ids. A new notification replaces the previous one with the same id.
constexpr int TicketNotification = 10001, ReturnNotification = 10002;
constexpr int SecondsPerWeek = 7 * 24 * 60 * 60;

}  // namespace

// The server's names for these texts are misleading: the "..._TITLE" keys contain the texts of the
// notifications, and the other keys contain their titles.

void Reminders::ScheduleTicketRefillNotification(int delaySeconds) {
  if (delaySeconds > 0)
    Schedule(TicketNotification, "TICKET_REFILL_TITLE", "TICKET_REFILL_MESSAGE", delaySeconds);
}

void Reminders::ScheduleWeeklyReminder() {
  Schedule(ReturnNotification, "REMIND_USER_IN_A_WEEK_TITLE", "REMIND_USER_IN_A_WEEK", SecondsPerWeek);
}

void Reminders::Schedule(int id, const std::string& textKey, const std::string& titleKey, int delaySeconds) {
  notifications.Cancel(id);
  if (texts.Has(textKey) && texts.Has(titleKey))
    notifications.Schedule(id, texts.Get(textKey), texts.Get(titleKey), delaySeconds);
}

}  // namespace Plotvane
