#pragma once

#include <functional>

struct SDL_Window;

namespace Plotvane {

/// Returns the factor by which windows must be enlarged, e.g. 2 on a high-resolution display. Returns 1 if
/// the system scales windows itself.
double DesktopScale();

/// Sets the function to call when the connection to the display is lost, e.g. when the user logs out. The
/// process exits as soon as the handler returns, without destroying any objects.
void SetDisplayLostHandler(std::function<void()> handler);

/// Prevents the screen saver from starting, or allows it again.
void KeepScreenOn(SDL_Window* window, bool on);

}  // namespace Plotvane
