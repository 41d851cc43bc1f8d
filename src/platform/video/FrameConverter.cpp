#include "platform/video/FrameConverter.h"

#include <cstring>

#include "platform/video/VideoLibraries.h"

namespace Plotvane {
namespace {

/// libswscale writes whole blocks of up to this size, even beyond the end of a row.
constexpr std::size_t BlockBytes = 128;

/// Returns the frame's color matrix. If the file doesn't specify it, HD videos usually use BT.709 and smaller
/// ones BT.601.
int ColorMatrix(const AVFrame& frame) {
  constexpr int MaxStandardDefinitionHeight = 576;
  if (frame.colorspace != AVCOL_SPC_UNSPECIFIED) return frame.colorspace;
  return frame.height > MaxStandardDefinitionHeight ? SWS_CS_ITU709 : SWS_CS_ITU601;
}

}  // namespace

FrameConverter::~FrameConverter() {
  if (converter) Av::sws_freeContext(converter);
}

/// Prepares the conversion of video frames with this format to BGRA. Sets `converter` to null if libswscale
/// doesn't support the format.
void FrameConverter::SetFormat(const FrameFormat& newFormat) {
  if (format == newFormat) return;
  format = newFormat;
  Av::sws_freeContext(converter);
  converter = Av::sws_getContext(format.width, format.height, static_cast<AVPixelFormat>(format.pixelFormat),
                                 format.width, format.height, AV_PIX_FMT_BGRA, SWS_BILINEAR, nullptr, nullptr,
                                 nullptr);
  if (!converter) return;
  // With full range, color values go from 0 to 255. Most videos use only about 16 to 235.
  const int isSourceFullRange = format.colorRange == AVCOL_RANGE_JPEG;
  constexpr int isTargetFullRange = 1;
  // Keep the colors unchanged. The values are fixed-point numbers with 16 fractional bits.
  constexpr int Brightness = 0, Contrast = 1 << 16, Saturation = 1 << 16;
  Av::sws_setColorspaceDetails(converter, Av::sws_getCoefficients(format.colorMatrix), isSourceFullRange,
                               Av::sws_getCoefficients(SWS_CS_DEFAULT), isTargetFullRange, Brightness,
                               Contrast, Saturation);
}

/// Converts a decoded frame to BGRA8. Returns false if its format isn't supported.
bool FrameConverter::Convert(const AVFrame& frame, Image& image) {
  SetFormat({frame.width, frame.height, frame.format, ColorMatrix(frame), frame.color_range});
  if (!converter) return false;

  const auto bytesPerRow = static_cast<std::size_t>(frame.width) * 4;
  const auto height = static_cast<std::size_t>(frame.height);
  image.format = PixelFormat::BGRA8;
  image.width = frame.width;
  image.height = frame.height;
  image.pixels.resize(bytesPerRow * height);

  // Frames begin with the top row, images with the bottom row.
  std::uint8_t* const topRow = &image.pixels[bytesPerRow * (height - 1)];
  // libswscale writes blocks of `BlockBytes`. If the size of a row isn't a multiple of that, the last block
  // would overwrite the start of another row.
  const bool isRowAligned = bytesPerRow % BlockBytes == 0;
  if (isRowAligned) return ConvertRows(frame, topRow, -static_cast<std::ptrdiff_t>(bytesPerRow));
  return ConvertViaPaddedBuffer(frame, topRow, bytesPerRow);
}

/// Converts the frame in a separate buffer, whose rows are padded to whole blocks. Then copies the rows to
/// the image, without the padding.
bool FrameConverter::ConvertViaPaddedBuffer(const AVFrame& frame, std::uint8_t* imageTopRow,
                                            std::size_t bytesPerRow) {
  const auto height = static_cast<std::size_t>(frame.height);
  const std::size_t paddedBytesPerRow = (bytesPerRow + BlockBytes - 1) / BlockBytes * BlockBytes;
  paddedBuffer.resize(paddedBytesPerRow * height);
  if (!ConvertRows(frame, paddedBuffer.data(), static_cast<std::ptrdiff_t>(paddedBytesPerRow))) return false;
  for (std::size_t y = 0; y < height; ++y)
    std::memcpy(imageTopRow - y * bytesPerRow, paddedBuffer.data() + y * paddedBytesPerRow, bytesPerRow);
  return true;
}

/// Writes the rows from top to bottom. If `bytesPerRow` is negative, each row precedes the previous one in
/// memory.
bool FrameConverter::ConvertRows(const AVFrame& frame, std::uint8_t* firstRow, std::ptrdiff_t bytesPerRow) {
  std::uint8_t* const planes[4] = {firstRow};
  const int strides[4] = {static_cast<int>(bytesPerRow)};
  return Av::sws_scale(converter, frame.data, frame.linesize, 0, frame.height, planes, strides) ==
         frame.height;
}

}  // namespace Plotvane
