#pragma once

#include <map>
#include <string>

#include "base/Fields.h"

namespace Plotvane::Particles {

/// An atlas file: the places of many small pictures, its frames, in one image.
struct AtlasData {
  struct Pos {
    float x = 0, y = 0;
    static constexpr auto Fields() { return Members(Field{"x", &Pos::x}, Field{"y", &Pos::y}); }
  };
  struct PosSize {
    float x = 0, y = 0, w = 0, h = 0;
    static constexpr auto Fields() {
      return Members(Field{"x", &PosSize::x}, Field{"y", &PosSize::y}, Field{"w", &PosSize::w},
                     Field{"h", &PosSize::h});
    }
  };

  struct Frame {
    /// In pixels, with y counted from the image's top row.
    PosSize frame;
    /// Whether it lies on its side in the image.
    bool rotated = false;
    /// Gives only the size at which it is drawn.
    PosSize spriteSourceSize;
    /// A part of the width and height.
    Pos pivot;

    static constexpr auto Fields() {
      return Members(Field{"frame", &Frame::frame}, Field{"rotated", &Frame::rotated},
                     Field{"spriteSourceSize", &Frame::spriteSourceSize}, Field{"pivot", &Frame::pivot});
    }
  };

  struct Meta {
    /// A file beside this one, or a path when it has a slash.
    std::string image;
    static constexpr auto Fields() { return Members(Field{"image", &Meta::image}); }
  };

  std::map<std::string, Frame> frames;
  Meta meta;

  static constexpr auto Fields() {
    return Members(Field{"frames", &AtlasData::frames}, Field{"meta", &AtlasData::meta});
  }
};

}  // namespace Plotvane::Particles
