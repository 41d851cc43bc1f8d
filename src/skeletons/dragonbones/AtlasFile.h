#pragma once

#include <map>
#include <memory>
#include <string>
#include <string_view>

#include "platform/graphics/Geometry.h"

namespace Plotvane::Skeletons::Dragonbones {

/// A "_tex.json" file: where the parts of characters lie in a picture. y counts downwards, in pixels.
struct AtlasFile {
  struct Picture {
    Rect place;
    /// Lies turned a quarter clockwise, with the width and height that it has upright.
    bool isTurned = false;
    /// Of the picture before its empty edges were cut off, and where the rest begins in it.
    Vec2 frameSize, frameStart;
  };

  std::string imagePath;
  /// Of the whole picture; 0 when the file doesn't say.
  float width = 0, height = 0;
  std::map<std::string, Picture, std::less<>> pictures;

  /// Null with the reason when the text is no such file. One that names no image is taken for none, without a
  /// reason.
  static std::shared_ptr<const AtlasFile> Read(std::string_view text, std::string& error);
};

}  // namespace Plotvane::Skeletons::Dragonbones
