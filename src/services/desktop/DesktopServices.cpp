#include "services/desktop/DesktopServices.h"

#include "services/desktop/CrashReportFile.h"
#include "services/desktop/DesktopLinks.h"
#include "services/desktop/DesktopNotifications.h"

namespace Plotvane {

ExternalServices CreateDesktopServices(const Folders& folders) {
  ExternalServices services;
  services.crashReports = std::make_shared<CrashReportFile>(folders.data / "crash.txt");
  services.notifications = std::make_shared<DesktopNotifications>();
  services.links = std::make_shared<DesktopLinks>();
  return services;
}

}  // namespace Plotvane
