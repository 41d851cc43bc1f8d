#pragma once

#include "story/Easing.h"

namespace Plotvane {

/// The curve's value for a progress from 0 to 1. Some curves leave that range on the way.
float Ease(Easing easing, float progress);

}  // namespace Plotvane
