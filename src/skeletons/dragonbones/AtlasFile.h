#pragma once

#include <map>
#include <memory>
#include <string>
#include <string_view>

#include "platform/graphics/Geometry.h"

namespace Plotvane::Skeletons::Dragonbones {

/// A texture atlas ("_tex.json"): lists the images that are packed into one large image. Coordinates are in
/// pixels, with y down.
struct AtlasFile {
  struct SubTexture {
    /// Position of the image in the atlas, and its size before any rotation.
    Rect area;
    /// Whether the image is stored rotated by 90 degrees clockwise.
    bool isRotated = false;
    /// Size of the image before its transparent edges were trimmed.
    Vec2 untrimmedSize;
    /// Upper left corner of the trimmed image in the untrimmed one.
    Vec2 trimOffset;
  };

  std::string imagePath;
  /// Size of the whole atlas; 0 if the file doesn't specify it.
  float width = 0, height = 0;
  /// The images in the atlas, by name.
  std::map<std::string, SubTexture, std::less<>> subTextures;

  /// Returns null if the text isn't a valid atlas file; `error` receives the reason. If only `imagePath` is
  /// missing, returns null without setting `error`.
  static std::shared_ptr<const AtlasFile> Parse(std::string_view text, std::string& error);
};

}  // namespace Plotvane::Skeletons::Dragonbones
