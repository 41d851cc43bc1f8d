#pragma once

#include <condition_variable>
#include <map>
#include <mutex>
#include <thread>
#include <vector>

#include "services/ExternalServices.h"

namespace Plotvane {

/// Uses the desktop's notification service. What is due later waits in this program, also while its window is
/// hidden and no frames come: a desktop keeps nothing for programs that have ended.
class DesktopNotifications : public Notifications {
 public:
  ~DesktopNotifications() override;

  Result<> RegisterChannel(const std::string& id, const std::string& name,
                           const std::string& description) override;
  Result<> Schedule(const Notification& notification, const std::string& channel) override;
  void Cancel(int id) override;

 private:
  class Connection;

  /// The desktop may take its time to answer: it is asked on a thread of its own.
  void Work();
  void Show(const Notification& notification, Connection& desktop);

  std::mutex mutex;
  std::condition_variable changed;
  std::map<int, Notification> waiting;
  std::vector<int> cancelled;
  bool closing = false;
  /// What the desktop calls the notifications that it has shown. Of the thread alone.
  std::map<int, std::uint32_t> shown;
  std::thread thread;
};

}  // namespace Plotvane
