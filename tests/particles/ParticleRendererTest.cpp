#include "Pixels.h"
#include "particles/ParticleRenderer.h"
#include "particles/SmallBundle.h"

namespace Plotvane::Particles::Testing {
namespace {

using Plotvane::Testing::IsColor;
using Plotvane::Testing::Pixel;
using Plotvane::Testing::PixelAt;

constexpr Pixel Red{255, 0, 0}, Green{0, 255, 0}, Blue{0, 0, 255}, White{255, 255, 255};

/// Twice the same picture of 16 x 8 with a colour in each corner, once turned clockwise to lie on its side,
/// and a small one.
constexpr const char* CornersAtlas = R"({"frames": {
  "flat": {"frame": {"x": 0, "y": 0, "w": 16, "h": 8}, "spriteSourceSize": {"w": 16, "h": 8},
           "pivot": {"x": 0.5, "y": 0.5}},
  "upright": {"frame": {"x": 20, "y": 4, "w": 8, "h": 16}, "rotated": true,
              "spriteSourceSize": {"w": 16, "h": 8}, "pivot": {"x": 0.5, "y": 0.5}},
  "mc_blink_1": {"frame": {"x": 0, "y": 0, "w": 16, "h": 8}, "spriteSourceSize": {"w": 16, "h": 8},
                 "pivot": {"x": 0.5, "y": 0.5}},
  "mc_blink_2": {"frame": {"x": 1, "y": 1, "w": 2, "h": 2}, "spriteSourceSize": {"w": 2, "h": 2},
                 "pivot": {"x": 0, "y": 0}}
}})";

Pixel Corner(int x, int yFromTop) {
  if (yFromTop < 4) return x < 8 ? Red : Green;
  return x < 8 ? Blue : White;
}

class ParticleRendererTest : public testing::Test {
 protected:
  static constexpr int Size = 32;

  TexturePtr MakeAtlas() {
    Image image{.width = Size, .height = Size};
    for (int y = Size - 1; y >= 0; --y) {
      for (int x = 0; x < Size; ++x) {
        Pixel pixel{0, 0, 0, 0};
        if (x < 16 && y < 8) pixel = Corner(x, y);
        if (x >= 20 && x < 28 && y >= 4 && y < 20) pixel = Corner(y - 4, 27 - x);
        for (const int part : {pixel.r, pixel.g, pixel.b, pixel.a})
          image.pixels.push_back(static_cast<std::uint8_t>(part));
      }
    }
    return graphics.CreateTexture(image, {.wrap = WrapMode::Clamp, .filter = FilterMode::Nearest});
  }

  /// What is seen of the particles around the origin, on grey.
  Image Draw(ParticleRenderer& renderer, const std::vector<Particle>& particles) {
    {
      Painter painter(graphics, window->Screen(), {.size = Size / 2});
      painter.Clear({0.5F, 0.5F, 0.5F, 1});
      renderer.Draw(painter, {}, particles);
      painter.Flush();
      drawCalls = painter.DrawCalls();
    }
    return graphics.ReadPixels(*window->Screen());
  }

  Window* const window = Plotvane::Testing::SharedWindow(Size, Size);
  Graphics& graphics = window->GetGraphics();
  const TexturePtr atlas = MakeAtlas();
  ShaderUniformRenderer uniforms{graphics, atlas};
  MeshUpdateRenderer meshes{graphics, atlas};
  int drawCalls = 0;
};

std::string Burst(int count, const std::string& more) {
  const std::string number = std::to_string(count);
  return "{\"spawnCountMin\": " + number + ", \"spawnCountMax\": " + number +
         R"(, "core": {"type": "box", "params": {"width": 32, "height": 32}}, )" + more + "}";
}

TEST_F(ParticleRendererTest, TheRightPartOfTheAtlasIsShown) {
  for (const char* frame : {"flat", "upright"}) {
    PlayedBundle played(R"({"spawnCountMin": 1, "spawnCountMax": 1, )" +
                            Settings("\"componentID\": \"" + std::string(frame) + "\"") + "}",
                        "", CornersAtlas, atlas);
    for (ParticleRenderer* renderer : std::initializer_list<ParticleRenderer*>{&uniforms, &meshes}) {
      const Image shot = Draw(*renderer, played.After({0.01F}));
      EXPECT_THAT(PixelAt(shot, 10, 18), IsColor(Red)) << frame;
      EXPECT_THAT(PixelAt(shot, 22, 18), IsColor(Green)) << frame;
      EXPECT_THAT(PixelAt(shot, 10, 13), IsColor(Blue)) << frame;
      EXPECT_THAT(PixelAt(shot, 22, 13), IsColor(White)) << frame;
      EXPECT_THAT(PixelAt(shot, 6, 13), IsColor({128, 128, 128})) << frame;
    }
  }
}

TEST_F(ParticleRendererTest, ASequenceOfPicturesKeepsTheSizeOfTheFirst) {
  PlayedBundle played(
      R"({"spawnCountMin": 1, "spawnCountMax": 1, )" +
          Settings(R"("componentType": 1, "componentID": "blink", "componentParams": {"anchorX": 0.5,
                              "anchorY": 0.5, "animationSpeedMin": 1, "animationSpeedMax": 1})") +
          "}",
      "", CornersAtlas, atlas);
  played.After({0.01F});
  const Image shot = Draw(uniforms, played.After({1}));
  EXPECT_THAT(PixelAt(shot, 9, 19), IsColor(Red));
  EXPECT_THAT(PixelAt(shot, 22, 13), IsColor(Red));
  EXPECT_THAT(PixelAt(shot, 6, 13), IsColor({128, 128, 128}));
}

TEST_F(ParticleRendererTest, ParticlesCoverOrAddLight) {
  const auto middle = [&](ParticleRenderer& renderer, const std::string& settings) {
    PlayedBundle played(R"({"spawnCountMin": 1, "spawnCountMax": 1, )" +
                            Settings(R"("componentID": "flat", "useTint": true, "tintStart": 16744448,
                                        "tintEnd": 16744448, "useAlpha": true, "alphaStartMin": 0.5,
                                        "alphaStartMax": 0.5, "alphaEndMin": 0.5, "alphaEndMax": 0.5, )" +
                                     settings) +
                            "}",
                        "", CornersAtlas, atlas);
    return PixelAt(Draw(renderer, played.After({0.01F})), 22, 13);
  };
  for (ParticleRenderer* renderer : std::initializer_list<ParticleRenderer*>{&uniforms, &meshes}) {
    renderer->SetTint({1, 1, 1, 1}, 1);
    EXPECT_THAT(middle(*renderer, "\"blendMode\": 0"), IsColor({191, 128, 64}));
    EXPECT_THAT(middle(*renderer, "\"blendMode\": 1"), IsColor({255, 192, 128}));
    renderer->SetTint({0.5F, 1, 1, 1}, 0);
    EXPECT_THAT(middle(*renderer, "\"blendMode\": 0"), IsColor({102, 140, 140}));
  }
}

TEST_F(ParticleRendererTest, DotsShowWhereParticlesAre) {
  DebugPointRenderer dots(graphics);
  PlayedBundle played(R"({"spawnCountMin": 1, "spawnCountMax": 1, )" +
                      Settings(R"("useTint": true, "tintStart": 65280, "tintEnd": 65280)") + "}");
  const Image shot = Draw(dots, played.After({0.01F}));
  EXPECT_THAT(PixelAt(shot, 16, 16), IsColor(Green));
  EXPECT_THAT(PixelAt(shot, 18, 16), IsColor({128, 128, 128}));
}

TEST_F(ParticleRendererTest, BothRenderersShowTheSame) {
  const std::string look = R"("useRotation": true, "randomStartRotation": true, "useScale": true,
      "scaleXStartMin": 0.1, "scaleXStartMax": 1, "scaleYStartMin": 0.2, "scaleYStartMax": 0.5, "useAlpha": true,
      "alphaStartMin": 0.2, "alphaStartMax": 1.2, "useTint": true, "tintStart": 16777215, "tintEnd": 4210752,
      "componentParams": {"anchorX": 0.2, "anchorY": 0.9}, )";
  PlayedBundle played(
      Burst(180, R"("childs": [{"id": 2}], )" + Settings(look + R"("componentID": "flat")")) + ", " +
          Burst(170, R"("id": 2, )" + Settings(look + R"("componentID": "upright", "blendMode": 2)")),
      "", CornersAtlas, atlas);
  std::vector<Particle> particles = played.After({0.5F});
  ASSERT_EQ(particles.size(), 350);
  const Image first = Draw(uniforms, particles);
  EXPECT_EQ(drawCalls, 3) << "170 at a time";
  const Image second = Draw(meshes, particles);
  EXPECT_EQ(drawCalls, 1);
  int different = 0;
  for (int i = 0; i < Size * Size; ++i)
    different += !testing::Matches(IsColor(PixelAt(first, i % Size, i / Size), 8))(
        PixelAt(second, i % Size, i / Size));
  EXPECT_LT(different, Size * Size / 50) << "edges may fall beside a pixel's middle or on it";
}

}  // namespace
}  // namespace Plotvane::Particles::Testing
