#pragma once

#include <functional>

struct SDL_Window;

namespace Plotvane {

/// The desktop's scale factor, e.g. 2 on a high-resolution display. 1 if the system measures windows in
/// points and therefore scales them itself.
double DesktopScale();

/// Sets the function to call when the connection to the display is lost, e.g. when the user logs out. The
/// process exits as soon as the handler returns, without destroying any objects.
void SetDisplayLostHandler(std::function<void()> handler);

/// Prevents the screen saver from starting, or allows it again.
void KeepScreenOn(SDL_Window* window, bool on);

}  // namespace Plotvane
