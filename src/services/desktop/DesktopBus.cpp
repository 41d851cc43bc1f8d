#include "services/desktop/DesktopBus.h"

#include <cerrno>
#include <cstdint>

namespace Plotvane {

int OpenDesktopBus(sd_bus*& bus) {
  using Time = std::chrono::steady_clock;
  const auto end = Time::now() + DesktopPatience;
  int status = sd_bus_open_user(&bus);
  while (status >= 0 && sd_bus_is_ready(bus) == 0) {
    const auto left = std::chrono::duration_cast<std::chrono::microseconds>(end - Time::now());
    if (left.count() <= 0) return -ETIMEDOUT;
    status = sd_bus_process(bus, nullptr);
    if (status == 0) status = sd_bus_wait(bus, static_cast<std::uint64_t>(left.count()));
  }
  return status;
}

}  // namespace Plotvane
