#include "ScreenSaver.h"

#include <X11/Xlib.h>
#include <X11/extensions/scrnsaver.h>

namespace Plotvane {

ScreenSaver::ScreenSaver() : display(XOpenDisplay(nullptr)) {
  constexpr int startAfterSeconds = 1;
  constexpr int noRepetition = 0;
  auto* const xDisplay = static_cast<Display*>(display);
  XSetScreenSaver(xDisplay, startAfterSeconds, noRepetition, DefaultBlanking, DefaultExposures);
  XFlush(xDisplay);
}

ScreenSaver::~ScreenSaver() {
  XCloseDisplay(static_cast<Display*>(display));
}

bool ScreenSaver::IsRunning() const {
  auto* const xDisplay = static_cast<Display*>(display);
  XScreenSaverInfo info{};
  XScreenSaverQueryInfo(xDisplay, DefaultRootWindow(xDisplay), &info);
  return info.state == ScreenSaverOn;
}

}  // namespace Plotvane
