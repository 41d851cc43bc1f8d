#pragma once

#include <functional>

struct SDL_Window;

namespace Plotvane {

/// How much larger than usual the desktop shows things. 1 where the system measures windows in points, and so
/// enlarges them by itself.
double DesktopScale();

/// Some displays take the program along when they go, as at log-out. `last` runs before that, with what it
/// uses still there.
void AwaitEndOfDesktop(std::function<void()> last);

/// The screen may go blank when nobody touches anything, or is kept on.
void KeepScreenOn(SDL_Window* window, bool on);

}  // namespace Plotvane
