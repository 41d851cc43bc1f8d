#pragma once

namespace Plotvane {

/// How much larger than usual the desktop shows things. 1 where the system measures windows in points, and so
/// enlarges them by itself.
double DisplayScale();

}  // namespace Plotvane
