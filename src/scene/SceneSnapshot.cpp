#include "scene/SceneSnapshot.h"

#include <algorithm>

namespace Plotvane {
namespace {

/// Devices with less memory get smaller images with 16 bits per pixel.
constexpr int MinMemoryMegabytes = 1900;
constexpr int MaxSize = 2048, MaxSizeWithLittleMemory = 1024;

bool HasLittleMemory(const SceneSnapshot::Device& device) {
  return device.memoryMegabytes < MinMemoryMegabytes;
}

}  // namespace

SceneSnapshot::Size SceneSnapshot::LimitSize(Size wanted, const Device& device) {
  const int limit =
      HasLittleMemory(device) ? MaxSizeWithLittleMemory : std::min(device.maximumTextureSize, MaxSize);
  const int longerSide = std::max(wanted.width, wanted.height);
  if (longerSide <= limit) return wanted;
  const auto scale = [&](int side) {
    return std::max(1, static_cast<int>(static_cast<long long>(limit) * side / longerSide));
  };
  return {scale(wanted.width), scale(wanted.height)};
}

PixelFormat SceneSnapshot::ChooseFormat(const Options& options, const Device& device) {
  if (!options.forceCompact && !HasLittleMemory(device)) return PixelFormat::RGBA8;
  return options.withAlpha ? PixelFormat::ARGB4444 : PixelFormat::RGB565;
}

RenderTargetPtr SceneSnapshot::Create(Graphics& graphics, int width, int height, const Options& options) {
  const Device device{graphics.MaximumTextureSize(), Graphics::SystemMemoryMegabytes()};
  const Size size = LimitSize({width, height}, device);
  return graphics.AcquireTarget(size.width, size.height, ChooseFormat(options, device));
}

void SceneSnapshot::Fill(Graphics& graphics, const RenderTargetPtr& target, const RenderTargetPtr& image) {
  const PixelFormat format = target->Format();
  const bool isCompact = format == PixelFormat::RGB565 || format == PixelFormat::ARGB4444;
  if (!isCompact) return graphics.Blit(image, target);
  // The shader adds noise below one color step (dithering), so that gradients don't show bands.
  const Vec4 maxChannelValues = format == PixelFormat::RGB565 ? Vec4{31, 63, 31, 255} : Vec4{15, 15, 15, 15};
  Material dithering(graphics.FindShader("Compact"), BlendState::Copy());
  dithering.Set("_Shades", maxChannelValues);
  Painter(graphics, target, {}).Fill(dithering, image);
}

}  // namespace Plotvane
