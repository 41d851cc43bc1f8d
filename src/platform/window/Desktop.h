#pragma once

#include <functional>

namespace Plotvane {

/// How much larger than usual the desktop shows things. 1 where the system measures windows in points, and so
/// enlarges them by itself.
double DesktopScale();

/// Some displays take the program along when they go, as at log-out. `last` runs before that, with what it
/// uses still there.
void AwaitEndOfDesktop(std::function<void()> last);

}  // namespace Plotvane
