#pragma once

#include <chrono>

#include <systemd/sd-bus.h>

namespace Plotvane {

/// How long a desktop may take to answer.
constexpr std::chrono::microseconds DesktopPatience = std::chrono::seconds(2);

/// Connects to the desktop's messages. Below 0 it is the reason why that failed: -ETIMEDOUT for a desktop that
/// takes the call and says nothing, for which the library itself would wait a minute and a half. The caller
/// closes `bus` in any case.
int OpenDesktopBus(sd_bus*& bus);

}  // namespace Plotvane
