#pragma once

#include <condition_variable>
#include <map>
#include <mutex>
#include <optional>
#include <thread>
#include <vector>

#include "services/ExternalServices.h"

namespace Plotvane {

/// Shows notifications through the desktop's notification service. That service can't schedule notifications,
/// so they only appear while the program is running. A separate thread waits until they are due, because no
/// frames run while the window is hidden.
class DesktopNotifications : public Notifications {
 public:
  ~DesktopNotifications() override;

  Result<> RegisterChannel(const std::string& id, const std::string& name,
                           const std::string& description) override;
  Result<> Schedule(const Notification& notification, const std::string& channel) override;
  void Cancel(int id) override;

 private:
  class Connection;

  void RunNotificationLoop();
  std::optional<Notification> FindNextNotification() const;
  void Show(const Notification& notification, Connection& connection);
  void Close(int id, Connection& connection);

  std::mutex mutex;
  /// Notified when `scheduled`, `canceledIds` or `isStopping` changes.
  std::condition_variable changed;
  /// Notifications that aren't shown yet, by id.
  std::map<int, Notification> scheduled;
  /// Ids of canceled notifications, which `thread` must close if they are on the screen.
  std::vector<int> canceledIds;
  bool isStopping = false;

  /// Maps our notification ids to the ids that the desktop has assigned. Only used on `thread`.
  std::map<int, std::uint32_t> desktopIds;
  /// Runs `RunNotificationLoop`. Started by the first call of `Schedule`.
  std::thread thread;
};

}  // namespace Plotvane
