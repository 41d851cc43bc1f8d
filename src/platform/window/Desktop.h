#pragma once

#include <functional>

struct SDL_Window;

namespace Plotvane {

/// How much larger than usual the desktop shows things. 1 where the system measures windows in points, and so
/// enlarges them by itself.
double DesktopScale();

/// Sets the function to call when the connection to the display is lost, as at log-out. The program ends
/// right after it, without destroying any objects.
void SetDisplayLostHandler(std::function<void()> last);

/// The screen may go blank when nobody touches anything, or is kept on.
void KeepScreenOn(SDL_Window* window, bool on);

}  // namespace Plotvane
