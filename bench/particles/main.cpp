// What 5,000 particles cost: snowflakes that fall, turn and fade in and out, over the whole screen.
#include "Bench.h"
#include "base/JsonRecords.h"
#include "particles/ParticleEffect.h"
#include "particles/ParticleRenderer.h"
#include "platform/window/Window.h"

using namespace Plotvane;
using namespace Plotvane::Particles;

namespace {

constexpr int Width = 720, Height = 1280, Frames = 200, FlakeSize = 16;

constexpr const char* Snow = R"({"emitters": [{
  "infinite": true, "spawnFrequencyMin": 0.01, "spawnFrequencyMax": 0.01, "spawnCountMin": 10, "spawnCountMax": 10,
  "core": {"type": "box", "params": {"width": 720, "height": 1280}}, "rotation": -1.5707964,
  "particleSettings": {"componentID": "flake", "durationMin": 5, "durationMax": 5,
    "useMotion": true, "distanceMin": 200, "distanceMax": 400,
    "useRotation": true, "rotationSpeedMin": 0.01, "rotationSpeedMax": 0.05,
    "useAlpha": true, "fadeIn": true, "fadeInDurationFac": 0.2, "alphaStartMin": 0.5, "alphaStartMax": 1,
    "useScale": true, "uniformScale": true, "scaleStartMin": 0.3, "scaleStartMax": 1, "scaleEndMin": 1,
    "scaleEndMax": 1}}]})";

Image Flake() {
  Image image{.width = FlakeSize, .height = FlakeSize};
  for (int i = 0; i < FlakeSize * FlakeSize; ++i) {
    const int x = i % FlakeSize - FlakeSize / 2, y = i / FlakeSize - FlakeSize / 2;
    const auto alpha = static_cast<std::uint8_t>(std::max(0, 255 - 4 * (x * x + y * y)));
    image.pixels.insert(image.pixels.end(), {255, 255, 255, alpha});
  }
  return image;
}

}  // namespace

int main() {
  std::string error;
  const auto window =
      Bench::Need(Window::Open({.width = Width, .height = Height, .headless = true}, error), error);
  Graphics& graphics = window->GetGraphics();
  constexpr AtlasData::PosSize whole{0, 0, FlakeSize, FlakeSize};
  const AtlasData atlas{{{"flake", {.frame = whole, .spriteSourceSize = whole, .pivot = {0.5F, 0.5F}}}}, {}};
  const ParticleBundle bundle(Bench::Need(ReadJson<BundleData>(Snow), "no bundle").value(), atlas,
                              graphics.CreateTexture(Flake()));
  Random random(1);
  ParticleEffect effect(bundle, bundle.emitters.at(0), random);
  for (int frame = 0; frame < 400; ++frame) effect.Update(1 / 60.0F);

  Bench::Times updating;
  for (int frame = 0; frame < Frames; ++frame)
    updating.Add(Bench::Milliseconds([&] { effect.Update(1 / 60.0F); }));
  updating.Print(std::to_string(effect.particles.size()) + " particles, one frame moved");

  ShaderUniformRenderer uniforms(graphics, bundle.texture);
  MeshUpdateRenderer meshes(graphics, bundle.texture);
  const auto draw = [&](const std::string& what, ParticleRenderer& renderer) {
    Bench::Work work;
    Bench::Times drawing;
    for (int frame = -5; frame < Frames; ++frame) {
      if (frame == 0) work = {};
      const double drawn = Bench::Milliseconds([&] {
        {
          Painter painter(graphics, window->Screen(), {.size = Height / 2});
          painter.Clear({0, 0, 0.2F, 1});
          renderer.Draw(painter, {}, effect.particles);
        }
        graphics.ReadPixels(*window->Screen(), 0, 0, 1, 1);  // waits for the drawing
      });
      if (frame >= 0) drawing.Add(drawn);
    }
    drawing.Print(what, Bench::Work::Note(work.Milliseconds() / Frames));
  };
  draw("the same, drawn by uniforms", uniforms);
  draw("the same, drawn as one mesh", meshes);
}
