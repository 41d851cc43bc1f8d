#include "services/LocalNotifications.h"

#include "base/Log.h"

namespace Plotvane {
namespace {

constexpr const char* Channel = "default";

}  // namespace

/// Shows a notification in `delay` seconds.
void LocalNotifications::Schedule(int id, const std::string& text, const std::string& title, int delay) {
  Result<> result;
  // Registering is tried only once: a channel that was refused will be refused again.
  if (!wasChannelRegistered) {
    wasChannelRegistered = true;
    result = notifications.RegisterChannel(Channel, "Game", " ");
  }
  if (result) {
    const Notification notification{
        .id = id, .title = title, .text = text, .time = clock.Now() + std::chrono::seconds(delay)};
    result = notifications.Schedule(notification, Channel);
  }
  if (!result) Log::Error("Unable to schedule a notification: " + result.error().message);
}

}  // namespace Plotvane
