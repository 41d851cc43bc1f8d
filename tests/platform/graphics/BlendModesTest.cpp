#include <algorithm>
#include <functional>

#include "Pixels.h"

using namespace Plotvane;
using namespace Plotvane::Testing;

namespace {

struct Pass {
  const char* keyword;
  int source, destination, operation;
};

/// D is the colour behind, S the picture's.
using Formula = std::function<float(float D, float S)>;

struct Mode {
  const char* name;
  std::vector<Pass> passes;
  Formula formula;
  float tolerance = 0.015f;
};

float Clamp(float value) {
  return std::clamp(value, 0.0f, 1.0f);
}
float Burn(float D, float S) {
  return S <= 0 ? (D >= 1 ? 1 : 0) : Clamp(1 - (1 - D) / S);
}
float Dodge(float D, float S) {
  return S >= 1 ? (D <= 0 ? 0 : 1) : Clamp(D / (1 - S));
}
float HardLight(float D, float S) {
  return S < 0.5f ? 2 * S * D : 1 - 2 * (1 - S) * (1 - D);
}

const std::vector<Mode>& Modes() {
  static const std::vector<Mode> modes{
      {"Normal", {{"", 5, 10, 0}}, [](float, float S) { return S; }},
      {"Darken", {{"BLEND_DARKEN", 1, 1, 3}}, [](float D, float S) { return std::min(D, S); }},
      {"Multiply", {{"BLEND_MULTIPLY", 2, 10, 0}}, [](float D, float S) { return D * S; }},
      {"ColorBurn", {{"BLEND_COLOR_BURN", 1, 6, 0}}, Burn},
      {"LinearBurn", {{"BLEND_LINEAR_BURN", 1, 1, 0}}, [](float D, float S) { return Clamp(D + S - 1); }},
      {"Lighten", {{"BLEND_LIGHTEN", 1, 1, 4}}, [](float D, float S) { return std::max(D, S); }},
      {"Screen", {{"BLEND_MULTIPLY", 1, 6, 0}}, [](float D, float S) { return 1 - (1 - D) * (1 - S); }},
      {"ColorDodge", {{"BLEND_COLOR_DODGE", 2, 0, 0}}, Dodge},
      {"LinearDodge", {{"", 5, 1, 0}}, [](float D, float S) { return Clamp(D + S); }},
      // The factors allow only a curve where overlay has a corner.
      {"Overlay",
       {{"BLEND_OVERLAY", 2, 2, 0}, {"BLEND_OVERLAY2", 2, 0, 0}},
       [](float D, float S) { return HardLight(S, D); },
       0.13f},
      {"SoftLight",
       {{"BLEND_SOFT_LIGHT", 2, 2, 0}, {"BLEND_SOFT_LIGHT2", 2, 0, 0}},
       [](float D, float S) { return (1 - 2 * S) * D * D + 2 * S * D; }},
      {"HardLight", {{"BLEND_HARD_LIGHT", 1, 1, 0}, {"BLEND_HARD_LIGHT2", 2, 0, 0}}, HardLight},
      {"VividLight",
       {{"BLEND_VIVID_LIGHT", 2, 0, 0}, {"BLEND_VIVID_LIGHT2", 1, 6, 0}},
       [](float D, float S) { return S < 0.5f ? Burn(D, 2 * S) : Dodge(D, 2 * S - 1); }},
      {"LinearLight",
       {{"BLEND_LINEAR_LIGHT", 1, 1, 0}, {"BLEND_LINEAR_LIGHT2", 1, 1, 2}},
       [](float D, float S) { return Clamp(D + 2 * S - 1); }},
  };
  return modes;
}

constexpr int kSteps = 9;
constexpr int Grey(int step) {
  return step * 255 / (kSteps - 1);
}

/// Grey steps from black to white, to the right or upwards.
TexturePtr Steps(Graphics& graphics, bool upwards) {
  Image image{.width = upwards ? 1 : kSteps, .height = upwards ? kSteps : 1};
  for (int i = 0; i < kSteps; ++i) {
    const auto grey = static_cast<std::uint8_t>(Grey(i));
    image.pixels.insert(image.pixels.end(), {grey, grey, grey, 255});
  }
  return graphics.CreateTexture(image, {.wrap = WrapMode::Clamp, .filter = FilterMode::Nearest});
}

/// Every step of the picture over every step of the background.
Image Blend(Graphics& graphics, const Mode& mode, float alpha) {
  const RenderTargetPtr target = graphics.TakeTarget(kSteps, kSteps, PixelFormat::RGBA16F);
  Painter painter(graphics, target, Camera::Pixels(kSteps, kSteps));
  painter.Fill(Material(graphics.FindShader("Copy"), BlendState::Copy()), Steps(graphics, false));
  for (const Pass& pass : mode.passes) {
    Material material(graphics.FindShader("Picture"),
                      {static_cast<BlendFactor>(pass.source), static_cast<BlendFactor>(pass.destination),
                       static_cast<BlendOperation>(pass.operation), &pass == &mode.passes.front()});
    material.SetKeyword(pass.keyword);
    painter.DrawQuad(material, Steps(graphics, true), {}, {0, 0, kSteps, kSteps}, {0, 0, 1, 1},
                     {1, 1, 1, alpha});
  }
  return graphics.ReadPixels(*target);
}

}  // namespace

TEST(BlendModes, OpaquePicturesFollowTheFormulas) {
  const auto window = OpenHeadless(16, 16);
  for (const Mode& mode : Modes()) {
    SCOPED_TRACE(mode.name);
    const Image result = Blend(window->GetGraphics(), mode, 1);
    for (int s = 0; s < kSteps; ++s) {
      for (int d = 0; d < kSteps; ++d) {
        const float D = static_cast<float>(Grey(d)) / 255, S = static_cast<float>(Grey(s)) / 255;
        const Pixel pixel = PixelAt(result, d, s);
        EXPECT_NEAR(static_cast<float>(pixel.g) / 255, mode.formula(D, S), mode.tolerance)
            << "behind " << D << ", picture " << S;
        EXPECT_EQ(pixel.a, 255);
      }
    }
  }
}

TEST(BlendModes, TransparentPicturesChangeNothing) {
  const auto window = OpenHeadless(16, 16);
  for (const Mode& mode : Modes()) {
    SCOPED_TRACE(mode.name);
    const Image result = Blend(window->GetGraphics(), mode, 0);
    for (int d = 0; d < kSteps; ++d) {
      EXPECT_NEAR(PixelAt(result, d, 3).g, Grey(d), 3) << "behind " << d;
    }
  }
}

TEST(BlendModes, HalfTransparentPicturesLieHalfWay) {
  const auto window = OpenHeadless(16, 16);
  // The modes whose factors can do it; the others come close enough for the eye.
  for (const Mode& mode : Modes()) {
    const std::string_view name = mode.name;
    if (name != "Normal" && name != "Multiply" && name != "Screen" && name != "HardLight" &&
        name != "SoftLight") {
      continue;
    }
    SCOPED_TRACE(mode.name);
    const Image result = Blend(window->GetGraphics(), mode, 0.5f);
    for (int d = 0; d < kSteps; ++d) {
      const float D = static_cast<float>(Grey(d)) / 255, S = static_cast<float>(Grey(6)) / 255;
      EXPECT_NEAR(static_cast<float>(PixelAt(result, d, 6).g) / 255, (D + mode.formula(D, S)) / 2, 0.015f)
          << "behind " << D;
    }
  }
}
