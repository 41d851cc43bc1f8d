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
  const bool isX11 = driver && std::string_view(driver) == "x11";
  Display* const display = isX11 ? XOpenDisplay(nullptr) : nullptr;
  if (!display) return 1;
  // Desktops store the scale factor as the resolution for fonts, where 96 dpi means a factor of 1.
  constexpr double unscaledDpi = 96;
  const char* const dpi = XGetDefault(display, "Xft", "dpi");
  const double scale = dpi ? std::atof(dpi) / unscaledDpi : 1;
  XCloseDisplay(display);
  return std::clamp(scale, 1.0, 4.0);
}

// Sets the function to call before the process exits because the connection to the display is lost, for
// example when the user logs out.
void SetDisplayLostHandler(std::function<void()> handler) {
  static std::function<void()> displayLostHandler;
  static std::thread::id mainThread;
  displayLostHandler = std::move(handler);
  mainThread = std::this_thread::get_id();
  XSetIOErrorHandler([](Display*) -> int {
    // The handler uses data of the main thread without a lock. If this is another thread, first give the main
    // thread time to block at its next access to the display, so that it no longer changes the data.
    constexpr std::chrono::milliseconds maxFrameTime(200);
    if (std::this_thread::get_id() != mainThread) std::this_thread::sleep_for(maxFrameTime);
    displayLostHandler();
    // `exit` would destroy objects that other threads still use.
    std::_Exit(1);
  });
}

// Prevents the screen saver from starting, or allows it again.
void KeepScreenOn(SDL_Window* window, bool on) {
  const bool isKeptOn = !SDL_IsScreenSaverEnabled();
  if (on == isKeptOn) return;
  if (on) return SDL_DisableScreenSaver();
  SDL_EnableScreenSaver();
  // Without a screen saver service, SDL suspends the X server's screen saver and never resumes it, so resume
  // it here.
  SDL_SysWMinfo info;
  SDL_VERSION(&info.version);
  if (!SDL_GetWindowWMInfo(window, &info) || info.subsystem != SDL_SYSWM_X11) return;
  int firstEvent = 0, firstError = 0;
  if (XScreenSaverQueryExtension(info.info.x11.display, &firstEvent, &firstError))
    XScreenSaverSuspend(info.info.x11.display, False);
}

}  // namespace Plotvane
