// What drawing costs, as a table. It draws without a window; the numbers of a machine without a graphics chip
// are those of its processor.

#include <chrono>
#include <cstdio>
#include <functional>

#include "base/Random.h"
#include "platform/window/Window.h"

using namespace Plotvane;

namespace {

constexpr int kWidth = 1280, kHeight = 720, kPictures = 2000;

double Milliseconds(const std::function<void()>& action) {
  const auto start = std::chrono::steady_clock::now();
  action();
  return std::chrono::duration<double, std::milli>(std::chrono::steady_clock::now() - start).count();
}

TexturePtr SoftDisc(Graphics& graphics) {
  Image image{.width = 64, .height = 64};
  for (int i = 0; i < 64 * 64; ++i) {
    const int x = i % 64 - 32, y = i / 64 - 32;
    const int alpha = 255 - std::min(255, (x * x + y * y) / 4);
    image.pixels.insert(image.pixels.end(), {255, 200, 120, static_cast<std::uint8_t>(alpha)});
  }
  return graphics.CreateTexture(image, {.wrap = WrapMode::Clamp});
}

struct Scene {
  const char* name;
  PixelFormat format;
  int textures;
};

void Measure(Window& window, const Scene& scene) {
  Graphics& graphics = window.GetGraphics();
  std::vector<TexturePtr> textures;
  for (int i = 0; i < scene.textures; ++i) textures.push_back(SoftDisc(graphics));
  const Material picture(graphics.FindShader("Picture"));
  const RenderTargetPtr target = graphics.TakeTarget(kWidth, kHeight, scene.format);

  constexpr int kFrames = 60;
  int drawCalls = 0;
  double worst = 0, sum = 0;
  for (int frame = -5; frame < kFrames; ++frame) {
    const double time = Milliseconds([&] {
      Random random(7);
      {
        Painter painter(graphics, target, Camera::Pixels(kWidth, kHeight));
        painter.Clear({0.1f, 0.1f, 0.2f, 1});
        for (int i = 0; i < kPictures; ++i) {
          const Vec2 place{random.Between(0, kWidth), random.Between(0, kHeight)};
          const Affine transform = Affine::Placement(place, 0.02f * static_cast<float>(i + frame), {1, 1});
          painter.DrawQuad(picture, textures[static_cast<std::size_t>(i % scene.textures)], transform,
                           {-32, -32, 64, 64});
        }
        painter.Flush();
        drawCalls = painter.DrawCalls();
      }
      graphics.Blit(target, window.Screen());
      graphics.ReadPixels(*window.Screen(), 0, 0, 1, 1);  // waits for the drawing
    });
    if (frame < 0) continue;
    sum += time;
    worst = std::max(worst, time);
  }
  std::printf("%-44s %6.1f ms  worst %6.1f ms  %4d draw calls\n", scene.name, sum / kFrames, worst,
              drawCalls);
}

}  // namespace

int main() {
  std::unique_ptr<Window> window;
  std::string error;
  const double start = Milliseconds([&] {
    window = Window::Open({.width = kWidth, .height = kHeight, .headless = true}, error);
    if (!window) return;
    Painter(window->GetGraphics(), window->Screen(), {})
        .Fill(Material(window->GetGraphics().FindShader("Picture")));
    window->GetGraphics().ReadPixels(*window->Screen(), 0, 0, 1, 1);
  });
  if (!window) {
    std::fprintf(stderr, "%s\n", error.c_str());
    return 1;
  }
  std::printf("%-44s %6.1f ms\n", "first picture after the start", start);
  Measure(*window, {"frame of 2000 pictures, one texture", PixelFormat::RGBA8, 1});
  Measure(*window, {"frame of 2000 pictures, one texture, 16F", PixelFormat::RGBA16F, 1});
  Measure(*window, {"frame of 2000 pictures, 50 textures, 16F", PixelFormat::RGBA16F, 50});
  if (const char* path = std::getenv("PICTURE")) {
    SavePng(window->GetGraphics().ReadPixels(*window->Screen()), path);
  }
}
