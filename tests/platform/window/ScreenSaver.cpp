#include "ScreenSaver.h"

#include <X11/Xlib.h>
#include <X11/extensions/scrnsaver.h>

namespace Plotvane {

ScreenSaver::ScreenSaver() : display(XOpenDisplay(nullptr)) {
  XSetScreenSaver(static_cast<Display*>(display), 1, 0, DefaultBlanking, DefaultExposures);
  XFlush(static_cast<Display*>(display));
}

ScreenSaver::~ScreenSaver() {
  XCloseDisplay(static_cast<Display*>(display));
}

bool ScreenSaver::IsOn() const {
  XScreenSaverInfo info{};
  auto* const server = static_cast<Display*>(display);
  XScreenSaverQueryInfo(server, DefaultRootWindow(server), &info);
  return info.state == ScreenSaverOn;
}

}  // namespace Plotvane
