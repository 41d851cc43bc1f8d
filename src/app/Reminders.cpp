#include "app/Reminders.h"

namespace Plotvane {
namespace {

constexpr int Tickets = 10001, Story = 10002;
// What the server calls a title is the text below it.
constexpr int Week = 7 * 24 * 60 * 60;

}  // namespace

void Reminders::ScheduleTicketRefillNotification(int delay) {
  if (delay > 0) Schedule(Tickets, "TICKET_REFILL_TITLE", "TICKET_REFILL_MESSAGE", delay);
}

void Reminders::ScheduleWeeklyReminder() {
  Schedule(Story, "REMIND_USER_IN_A_WEEK_TITLE", "REMIND_USER_IN_A_WEEK", Week);
}

void Reminders::Schedule(int id, const std::string& textKey, const std::string& titleKey, int delay) {
  notifications.Cancel(id);
  if (texts.Has(textKey) && texts.Has(titleKey))
    notifications.Schedule(id, texts.Get(textKey), texts.Get(titleKey), delay);
}

}  // namespace Plotvane
