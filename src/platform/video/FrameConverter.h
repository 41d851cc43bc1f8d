#pragma once

#include "platform/graphics/Image.h"

struct AVFrame;
struct SwsContext;

namespace Plotvane {

/// Converts decoded video frames into images that can be drawn.
class FrameConverter {
 public:
  FrameConverter() = default;
  ~FrameConverter();
  FrameConverter(const FrameConverter&) = delete;
  FrameConverter& operator=(const FrameConverter&) = delete;

  /// False for a kind of frame that can't be converted.
  bool Convert(const AVFrame& frame, Image& image);

 private:
  /// What decides how a frame is converted.
  struct Kind {
    int width = 0, height = 0, format = -1, matrix = 0, range = 0;
    bool operator==(const Kind&) const = default;
  };

  void Prepare(const Kind& wanted);

  Kind kind;
  SwsContext* converter = nullptr;
  Bytes rows;
};

}  // namespace Plotvane
