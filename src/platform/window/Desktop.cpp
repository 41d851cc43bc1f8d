#include "platform/window/Desktop.h"

#include <algorithm>
#include <cstdlib>
#include <string_view>

#include <SDL.h>
#include <SDL_syswm.h>

namespace Plotvane {

double DesktopScale() {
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

void AwaitEndOfDesktop(const std::function<void()>& last) {
  SDL_SysWMinfo info;
  SDL_VERSION(&info.version);
  if (!SDL_GetWindowWMInfo(SDL_GL_GetCurrentWindow(), &info) || info.subsystem != SDL_SYSWM_X11) return;
  const auto end = [](Display*, void* last) {
    (*static_cast<const std::function<void()>*>(last))();
    // The usual way out would destroy what other threads still use.
    std::_Exit(1);
  };
  XSetIOErrorExitHandler(info.info.x11.display, end, const_cast<std::function<void()>*>(&last));
}

}  // namespace Plotvane
