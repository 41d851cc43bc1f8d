#pragma once

#include "platform/graphics/Image.h"

struct AVFrame;
struct SwsContext;

namespace Plotvane {

/// Converts decoded video frames to images that can be drawn.
class FrameConverter {
 public:
  FrameConverter() = default;
  ~FrameConverter();
  FrameConverter(const FrameConverter&) = delete;
  FrameConverter& operator=(const FrameConverter&) = delete;

  /// Returns false if the format of the frame isn't supported.
  bool Convert(const AVFrame& frame, Image& image);

 private:
  /// The properties of a frame that determine its conversion.
  struct FrameFormat {
    int width = 0, height = 0, pixelFormat = -1, colorMatrix = 0, colorRange = 0;
    bool operator==(const FrameFormat&) const = default;
  };

  void SetFormat(const FrameFormat& newFormat);
  bool ConvertViaPaddedBuffer(const AVFrame& frame, std::uint8_t* imageTopRow, std::size_t bytesPerRow);
  bool ConvertRows(const AVFrame& frame, std::uint8_t* firstRow, std::ptrdiff_t bytesPerRow);

  FrameFormat format;
  SwsContext* converter = nullptr;
  Bytes paddedBuffer;
};

}  // namespace Plotvane
