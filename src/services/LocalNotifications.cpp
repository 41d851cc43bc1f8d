#include "services/LocalNotifications.h"

#include "base/Log.h"

namespace Plotvane {
namespace {

constexpr const char* Channel = "default";

}  // namespace

void LocalNotifications::Schedule(int id, const std::string& text, const std::string& title,
                                  int delaySeconds) {
  const Notification notification{
      .id = id, .title = title, .text = text, .time = clock.Now() + std::chrono::seconds(delaySeconds)};
  const Result<> scheduled = TrySchedule(notification);
  if (!scheduled) Log::Error("Unable to schedule a notification: " + scheduled.error().message);
}

/// Schedules a notification. Registers the channel before the first one.
Result<> LocalNotifications::TrySchedule(const Notification& notification) {
  // Register the channel only once, even if that fails. Later notifications are still passed to the device,
  // which decides whether to show them.
  if (!wasChannelRegistered) {
    wasChannelRegistered = true;
    const Result<> registered = notifications.RegisterChannel(Channel, "Game", " ");
    if (!registered) return registered;
  }
  return notifications.Schedule(notification, Channel);
}

}  // namespace Plotvane
