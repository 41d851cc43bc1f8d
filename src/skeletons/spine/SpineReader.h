#pragma once

#include <string_view>

#include "base/Result.h"
#include "skeletons/Model.h"
#include "skeletons/spine/SpineAtlas.h"

namespace Plotvane::Skeletons {

/// Reads a Spine JSON file. The atlas provides the images.
Result<ModelPtr> ReadSpineSkeleton(std::string_view json, const SpineAtlas& atlas);

}  // namespace Plotvane::Skeletons
