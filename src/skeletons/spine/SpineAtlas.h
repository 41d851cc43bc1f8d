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

/// The content of an atlas file: the positions of a character's images on the atlas pages.
struct SpineAtlas {
  /// An image in the atlas. Image coordinates range from (0, 0) in the upper left corner to (1, 1) in the
  /// lower right corner of the original image, before its transparent margins were trimmed.
  struct Region {
    std::shared_ptr<const Page> page;
    /// Converts image coordinates to texture coordinates of the page.
    Affine toPage;
    /// The corners of the trimmed image, in image coordinates.
    Vec2 upperLeft{0, 0}, lowerRight{1, 1};
  };

  /// The pages of the atlas. Their textures are loaded later.
  std::vector<std::shared_ptr<Page>> pages;
  std::map<std::string, Region, std::less<>> regions;
};

Result<SpineAtlas> ReadSpineAtlas(std::string_view text);

}  // namespace Plotvane::Skeletons
