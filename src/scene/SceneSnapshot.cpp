#include "scene/SceneSnapshot.h"

#include <algorithm>

namespace Plotvane {
namespace {

/// On devices with less memory, images are smaller and have 16 bits per pixel.
constexpr int MinMemoryMegabytes = 1900;
constexpr int MaxSize = 2048, MaxSizeOnLowMemoryDevice = 1024;

bool IsLowMemoryDevice(const SceneSnapshot::Device& device) {
  return device.memoryMegabytes < MinMemoryMegabytes;
}

}  // namespace

SceneSnapshot::Size SceneSnapshot::LimitSize(Size requested, const Device& device) {
  const int limit =
      IsLowMemoryDevice(device) ? MaxSizeOnLowMemoryDevice : std::min(device.maximumTextureSize, MaxSize);
  const int longerSide = std::max(requested.width, requested.height);
  if (longerSide <= limit) return requested;
  const auto scale = [&](int side) {
    return std::max(1, static_cast<int>(static_cast<long long>(limit) * side / longerSide));
  };
  return {scale(requested.width), scale(requested.height)};
}

PixelFormat SceneSnapshot::ChooseFormat(const Options& options, const Device& device) {
  if (!options.forceCompact && !IsLowMemoryDevice(device)) return PixelFormat::RGBA8;
  return options.withAlpha ? PixelFormat::ARGB4444 : PixelFormat::RGB565;
}

RenderTargetPtr SceneSnapshot::Create(Graphics& graphics, int width, int height, const Options& options) {
  const Device device{graphics.MaximumTextureSize(), Graphics::SystemMemoryMegabytes()};
  const Size size = LimitSize({width, height}, device);
  return graphics.AcquireTarget(size.width, size.height, ChooseFormat(options, device));
}

void SceneSnapshot::Render(Graphics& graphics, const RenderTargetPtr& target, const Camera& camera,
                           bool needsFloatRenderTarget, const std::function<void(Painter&)>& draw) {
  const auto drawTo = [&](const RenderTargetPtr& renderTarget) {
    Painter painter(graphics, renderTarget, camera);
    draw(painter);
  };
  const PixelFormat format = needsFloatRenderTarget ? PixelFormat::RGBA16F : PixelFormat::RGBA8;
  if (target->Format() == format) return drawTo(target);
  // The pixel format of `target` isn't suitable for blending: in RGB565, for example, each blended image
  // would add its own rounding error. So draw to a temporary render target, and copy the result.
  const RenderTargetPtr temporary = graphics.AcquireTarget(target->Width(), target->Height(), format);
  drawTo(temporary);
  CopyImage(graphics, temporary, target);
}

void SceneSnapshot::CopyImage(Graphics& graphics, const RenderTargetPtr& image,
                              const RenderTargetPtr& target) {
  const PixelFormat format = target->Format();
  const bool is16Bit = format == PixelFormat::RGB565 || format == PixelFormat::ARGB4444;
  if (!is16Bit) return graphics.Blit(image, target);
  // Without dithering, gradients would turn into visible bands.
  const Vec4 maxChannelValues = format == PixelFormat::RGB565 ? Vec4{31, 63, 31, 255} : Vec4{15, 15, 15, 15};
  Material dithering(graphics.FindShader("Dither"), BlendState::Replace());
  dithering.Set("_MaxChannelValues", maxChannelValues);
  Painter(graphics, target, {}).Fill(dithering, image);
}

}  // namespace Plotvane
