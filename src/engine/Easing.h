#pragma once

#include "story/Easing.h"

namespace Plotvane {

/// Applies an easing curve to a linear progress from 0 to 1. Curves that overshoot return values outside of
/// that range. An unknown `easing` is treated as linear.
float Ease(Easing easing, float progress);

}  // namespace Plotvane
