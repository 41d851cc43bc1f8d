#include "services/desktop/DesktopNotifications.h"

#include <algorithm>
#include <cstring>

#include <systemd/sd-bus.h>

#include "base/Log.h"

namespace Plotvane {
namespace {

/// Desktops read tags in the text.
std::string Escape(const std::string& text) {
  std::string escaped;
  for (const char c : text) {
    if (c == '<' || c == '>' || c == '&') {
      escaped += c == '<' ? "&lt;" : c == '>' ? "&gt;" : "&amp;";
    } else {
      escaped += c;
    }
  }
  return escaped;
}

}  // namespace

/// The way to the desktop, opened when it is first needed. It stays open: some desktops take down what a
/// program has shown as soon as it leaves.
class DesktopNotifications::Connection {
 public:
  ~Connection() { sd_bus_close_unref(bus); }

  /// The answer's number, if it has one; none when there is no desktop, or it refuses.
  template <class... Arguments>
  std::optional<std::uint32_t> Ask(const char* method, const char* types, Arguments... arguments) {
    constexpr const char* Service = "org.freedesktop.Notifications";

    int status = bus ? 0 : sd_bus_open_user(&bus);
    // What the desktop tells of earlier ones is of no interest.
    while (status >= 0 && sd_bus_process(bus, nullptr) > 0) continue;
    sd_bus_message* reply = nullptr;
    if (status >= 0) {
      status = sd_bus_call_method(bus, Service, "/org/freedesktop/Notifications", Service, method, nullptr,
                                  &reply, types, arguments...);
    }
    std::uint32_t answer = 0;
    if (status >= 0 && !sd_bus_message_is_empty(reply)) status = sd_bus_message_read(reply, "u", &answer);
    sd_bus_message_unref(reply);
    if (status >= 0) return answer;
    Log::Info(std::string("The desktop shows no notifications: ") + std::strerror(-status));
    bus = sd_bus_close_unref(bus);
    return std::nullopt;
  }

 private:
  sd_bus* bus = nullptr;
};

DesktopNotifications::~DesktopNotifications() {
  if (!thread.joinable()) return;
  {
    std::lock_guard lock(mutex);
    closing = true;
  }
  changed.notify_one();
  thread.join();
}

Result<> DesktopNotifications::RegisterChannel(const std::string&, const std::string&, const std::string&) {
  // Desktops know senders, not channels.
  return {};
}

Result<> DesktopNotifications::Schedule(const Notification& notification, const std::string&) {
  {
    std::lock_guard lock(mutex);
    waiting[notification.id] = notification;
  }
  if (!thread.joinable()) thread = std::thread(&DesktopNotifications::Work, this);
  changed.notify_one();
  return {};
}

void DesktopNotifications::Cancel(int id) {
  if (!thread.joinable()) return;
  {
    std::lock_guard lock(mutex);
    waiting.erase(id);
    cancelled.push_back(id);
  }
  changed.notify_one();
}

void DesktopNotifications::Work() {
  Connection desktop;
  std::unique_lock lock(mutex);
  while (!closing) {
    const auto time = [](const auto& entry) { return entry.second.time; };
    const auto next = std::ranges::min_element(waiting, {}, time);
    if (!cancelled.empty()) {
      const int id = cancelled.back();
      cancelled.pop_back();
      lock.unlock();
      if (const auto entry = shown.extract(id)) desktop.Ask("CloseNotification", "u", entry.mapped());
      lock.lock();
    } else if (next == waiting.end()) {
      changed.wait(lock);
    } else if (next->second.time > std::chrono::system_clock::now()) {
      changed.wait_until(lock, Clock::Time(next->second.time));
    } else {
      const Notification due = waiting.extract(next).mapped();
      lock.unlock();
      Show(due, desktop);
      lock.lock();
    }
  }
}

void DesktopNotifications::Show(const Notification& notification, Connection& desktop) {
  const auto previous = shown.find(notification.id);
  const std::uint32_t replaced = previous == shown.end() ? 0 : previous->second;
  constexpr int UsualTime = -1;
  const auto name =
      desktop.Ask("Notify", "susssasa{sv}i", "Plotvane", replaced, "", notification.title.c_str(),
                  Escape(notification.text).c_str(), 0, 0, UsualTime);
  if (name) shown[notification.id] = *name;
}

}  // namespace Plotvane
