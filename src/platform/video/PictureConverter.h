#pragma once

#include "platform/graphics/Image.h"

struct AVFrame;
struct SwsContext;

namespace Plotvane {

/// Turns decoded frames into pictures that can be drawn.
class PictureConverter {
 public:
  PictureConverter() = default;
  ~PictureConverter();
  PictureConverter(const PictureConverter&) = delete;
  PictureConverter& operator=(const PictureConverter&) = delete;

  /// False for a kind of frame that can't be converted.
  bool Convert(const AVFrame& frame, Image& image);

 private:
  SwsContext* converter = nullptr;
  Bytes rows;
};

}  // namespace Plotvane
