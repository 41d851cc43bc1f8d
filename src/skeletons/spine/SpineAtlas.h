#pragma once

#include <functional>
#include <map>
#include <memory>
#include <string>
#include <string_view>
#include <vector>

#include "base/Result.h"
#include "skeletons/Attachment.h"

namespace Plotvane::Skeletons {

/// Says where the pictures of a character lie on its pages.
struct SpineAtlas {
  /// One picture. Points of it go from (0, 0) for the upper left corner to (1, 1) for the lower right one, as
  /// it was before its empty margins were cut off.
  struct Region {
    std::shared_ptr<const Page> page;
    Affine toPage;
    /// What was kept of it.
    Vec2 upperLeft{0, 0}, lowerRight{1, 1};
  };

  /// The textures are for others to load.
  std::vector<std::shared_ptr<Page>> pages;
  std::map<std::string, Region, std::less<>> regions;
};

Result<SpineAtlas> ReadSpineAtlas(std::string_view text);

}  // namespace Plotvane::Skeletons
