#include "platform/window/DisplayScale.h"

#include <algorithm>
#include <cstdlib>
#include <string_view>

#include <SDL.h>
#include <X11/Xlib.h>

namespace Plotvane {

double DisplayScale() {
  const char* const driver = SDL_GetCurrentVideoDriver();
  Display* const display = driver && std::string_view(driver) == "x11" ? XOpenDisplay(nullptr) : nullptr;
  if (!display) return 1;
  // Where desktops leave it for all programs.
  const char* const dotsPerInch = XGetDefault(display, "Xft", "dpi");
  constexpr double usual = 96;
  const double scale = dotsPerInch ? std::atof(dotsPerInch) / usual : 1;
  XCloseDisplay(display);
  return std::clamp(scale, 1.0, 4.0);
}

}  // namespace Plotvane
