#include "platform/window/Desktop.h"

#include <algorithm>
#include <chrono>
#include <cstdlib>
#include <string_view>
#include <thread>
#include <utility>

#include <SDL.h>
#include <SDL_syswm.h>
#include <X11/Xlib.h>
#include <X11/extensions/scrnsaver.h>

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

void SetDisplayLostHandler(std::function<void()> last) {
  static std::function<void()> action;
  static std::thread::id caller;
  action = std::move(last);
  caller = std::this_thread::get_id();
  XSetIOErrorHandler([](Display*) -> int {
    // A thread that loads pictures may notice it first. The caller's thread stops within a frame, since the
    // display is locked by now: then nothing that the action uses changes any more.
    if (std::this_thread::get_id() != caller) std::this_thread::sleep_for(std::chrono::milliseconds(200));
    action();
    // The usual way out would destroy what other threads still use.
    std::_Exit(1);
  });
}

void KeepScreenOn(SDL_Window* window, bool on) {
  if (on == !SDL_IsScreenSaverEnabled()) return;
  if (on) return SDL_DisableScreenSaver();
  SDL_EnableScreenSaver();
  // Without a desktop that looks after screens, SDL has told the display, and forgets to take it back.
  SDL_SysWMinfo info;
  SDL_VERSION(&info.version);
  if (!SDL_GetWindowWMInfo(window, &info) || info.subsystem != SDL_SYSWM_X11) return;
  int event = 0, error = 0;
  if (XScreenSaverQueryExtension(info.info.x11.display, &event, &error))
    XScreenSaverSuspend(info.info.x11.display, False);
}

}  // namespace Plotvane
