#pragma once

#include <map>
#include <string>

#include "base/Fields.h"

namespace Plotvane::Particles {

/// The content of an atlas file. An atlas is an image that contains many small images, called frames.
struct AtlasData {
  struct Pos {
    float x = 0, y = 0;
    static constexpr auto Fields = Members(Field{"x", &Pos::x}, Field{"y", &Pos::y});
  };
  struct PosSize {
    float x = 0, y = 0, w = 0, h = 0;
    static constexpr auto Fields = Members(Field{"x", &PosSize::x}, Field{"y", &PosSize::y},
                                           Field{"w", &PosSize::w}, Field{"h", &PosSize::h});
  };

  struct Frame {
    /// The area in the atlas, in pixels from the upper left corner.
    PosSize frame;
    /// Whether the frame is stored in the atlas rotated clockwise by 90 degrees.
    bool rotated = false;
    /// The size at which the frame is drawn. The position is ignored.
    PosSize spriteSourceSize;
    /// The point of the image that is placed at the particle's position, as a fraction of the image's width
    /// and height. An anchor other than 0.5 in the bundle file shifts this point.
    Pos pivot;

    static constexpr auto Fields =
        Members(Field{"frame", &Frame::frame}, Field{"rotated", &Frame::rotated},
                Field{"spriteSourceSize", &Frame::spriteSourceSize}, Field{"pivot", &Frame::pivot});
  };

  struct Meta {
    /// The name of an image in the folder of the atlas file, or a path if it contains a slash.
    std::string image;
    static constexpr auto Fields = Members(Field{"image", &Meta::image});
  };

  std::map<std::string, Frame> frames;
  Meta meta;

  static constexpr auto Fields =
      Members(Field{"frames", &AtlasData::frames}, Field{"meta", &AtlasData::meta});
};

}  // namespace Plotvane::Particles
