#include "platform/video/FrameConverter.h"

#include <cstring>

#include "platform/video/VideoLibraries.h"

namespace Plotvane {
namespace {

/// How a frame stores colours, where the file doesn't say: as usual for its size.
int ColorMatrix(const AVFrame& frame) {
  if (frame.colorspace != AVCOL_SPC_UNSPECIFIED) return frame.colorspace;
  return frame.height > 576 ? SWS_CS_ITU709 : SWS_CS_ITU601;
}

}  // namespace

FrameConverter::~FrameConverter() {
  if (converter) Av::sws_freeContext(converter);
}

void FrameConverter::Prepare(const Kind& wanted) {
  if (kind == wanted) return;
  kind = wanted;
  Av::sws_freeContext(converter);
  converter = Av::sws_getContext(kind.width, kind.height, static_cast<AVPixelFormat>(kind.format), kind.width,
                                 kind.height, AV_PIX_FMT_BGRA, SWS_BILINEAR, nullptr, nullptr, nullptr);
  if (!converter) return;
  constexpr int one = 1 << 16;
  Av::sws_setColorspaceDetails(converter, Av::sws_getCoefficients(kind.matrix),
                               kind.range == AVCOL_RANGE_JPEG, Av::sws_getCoefficients(SWS_CS_DEFAULT), 1, 0,
                               one, one);
}

bool FrameConverter::Convert(const AVFrame& frame, Image& image) {
  Prepare({frame.width, frame.height, frame.format, ColorMatrix(frame), frame.color_range});
  if (!converter) return false;

  const auto rowBytes = static_cast<std::size_t>(frame.width) * 4;
  const auto height = static_cast<std::size_t>(frame.height);
  image.format = PixelFormat::BGRA8;
  image.width = frame.width;
  image.height = frame.height;
  image.pixels.resize(rowBytes * height);
  const auto convert = [&](std::uint8_t* firstRow, std::ptrdiff_t stride) {
    std::uint8_t* const planes[4] = {firstRow};
    const int strides[4] = {static_cast<int>(stride)};
    return Av::sws_scale(converter, frame.data, frame.linesize, 0, frame.height, planes, strides) ==
           frame.height;
  };
  // The converter writes in steps. Where they don't end with the row, they get rows with room behind them.
  constexpr std::size_t step = 128;
  if (rowBytes % step == 0)
    return convert(&image.pixels[rowBytes * (height - 1)], -static_cast<std::ptrdiff_t>(rowBytes));
  const std::size_t stride = (rowBytes + step - 1) / step * step;
  rows.resize(stride * height);
  if (!convert(rows.data(), static_cast<std::ptrdiff_t>(stride))) return false;
  for (std::size_t y = 0; y < height; ++y) {
    std::memcpy(image.pixels.data() + (height - 1 - y) * rowBytes, rows.data() + y * stride, rowBytes);
  }
  return true;
}

}  // namespace Plotvane
