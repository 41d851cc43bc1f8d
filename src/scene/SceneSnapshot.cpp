#include "scene/SceneSnapshot.h"

#include <algorithm>

namespace Plotvane {
namespace {

constexpr int LittleMemory = 1900;

}  // namespace

SceneSnapshot::Size SceneSnapshot::LimitSize(Size wanted, const Device& device) {
  const int limit = device.memoryMegabytes < LittleMemory ? 1024 : std::min(device.maximumTextureSize, 2048);
  const auto shorten = [limit](int& longer, int& shorter) {
    if (longer <= limit) return;
    shorter = std::max(1, static_cast<int>(static_cast<long long>(limit) * shorter / longer));
    longer = limit;
  };
  if (wanted.width < wanted.height) {
    shorten(wanted.height, wanted.width);
  } else {
    shorten(wanted.width, wanted.height);
  }
  return wanted;
}

PixelFormat SceneSnapshot::Format(const Options& options, const Device& device) {
  if (!options.forceCompact && device.memoryMegabytes >= LittleMemory) return PixelFormat::RGBA8;
  return options.withAlpha ? PixelFormat::ARGB4444 : PixelFormat::RGB565;
}

RenderTargetPtr SceneSnapshot::Create(Graphics& graphics, int width, int height, const Options& options) {
  const Device device{graphics.MaximumTextureSize(), Graphics::SystemMemoryMegabytes()};
  const Size size = LimitSize({width, height}, device);
  return graphics.AcquireTarget(size.width, size.height, Format(options, device));
}

void SceneSnapshot::Fill(Graphics& graphics, const RenderTargetPtr& target, const RenderTargetPtr& picture) {
  const PixelFormat format = target->Format();
  if (format != PixelFormat::RGB565 && format != PixelFormat::ARGB4444) return graphics.Blit(picture, target);
  Material compact(graphics.FindShader("Compact"), BlendState::Copy());
  compact.Set("_Shades", format == PixelFormat::RGB565 ? Vec4{31, 63, 31, 255} : Vec4{15, 15, 15, 15});
  Painter(graphics, target, {}).Fill(compact, picture);
}

}  // namespace Plotvane
