#include "services/desktop/DesktopServices.h"

#include <cerrno>
#include <cstdlib>

#include "base/Log.h"
#include "services/desktop/CrashReportFile.h"
#include "services/desktop/DesktopBus.h"
#include "services/desktop/DesktopLinks.h"
#include "services/desktop/DesktopNotifications.h"

namespace Plotvane {

OutsideServices DesktopServices(const Folders& folders) {
  OutsideServices services;
  services.crashReports = std::make_shared<CrashReportFile>(folders.data / "crash.txt");
  services.notifications = std::make_shared<DesktopNotifications>();
  services.links = std::make_shared<DesktopLinks>();
  return services;
}

void AvoidSilentDesktop() {
  sd_bus* bus = nullptr;
  const bool isSilent = OpenDesktopBus(bus) == -ETIMEDOUT;
  sd_bus_close_unref(bus);
  if (!isSilent) return;
  Log::Warning("The desktop doesn't answer: the game does without it");
  setenv("DBUS_SESSION_BUS_ADDRESS", "disabled:", 1);
}

}  // namespace Plotvane
