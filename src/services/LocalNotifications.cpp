#include "services/LocalNotifications.h"

#include "base/Log.h"

namespace Plotvane {
namespace {

constexpr const char* Channel = "default";

}  // namespace

void LocalNotifications::Schedule(int id, const std::string& text, const std::string& title, int delay) {
  Result<> result;
  // A channel that is refused once is refused for good.
  if (!std::exchange(hasChannel, true)) result = notifications.RegisterChannel(Channel, "Game", " ");
  if (result) {
    const Notification notification{
        .id = id, .title = title, .text = text, .time = clock.Now() + std::chrono::seconds(delay)};
    result = notifications.Schedule(notification, Channel);
  }
  if (!result) Log::Error("No notification: " + result.error().message);
}

}  // namespace Plotvane
