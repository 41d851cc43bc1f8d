#pragma once

#include <string_view>

#include "base/Result.h"
#include "skeletons/Model.h"
#include "skeletons/spine/SpineAtlas.h"

namespace Plotvane::Skeletons {

/// The skeleton in a Spine JSON file, its pictures taken from the atlas.
Result<ModelPtr> ReadSpineSkeleton(std::string_view json, const SpineAtlas& atlas);

}  // namespace Plotvane::Skeletons
