#include "Pixels.h"
#include "particles/ParticleRenderer.h"
#include "particles/SmallBundle.h"

namespace Plotvane::Particles::Testing {
namespace {

using Plotvane::Testing::IsColor;
using Plotvane::Testing::Pixel;
using Plotvane::Testing::PixelAt;

constexpr Pixel Red{255, 0, 0}, Green{0, 255, 0}, Blue{0, 0, 255}, White{255, 255, 255};

/// An atlas with an image of 16 x 8 pixels that has another color in each quarter. The atlas has it twice:
/// upright, and rotated clockwise by 90 degrees. The animation "blink" shows the whole image and then a small
/// part of it.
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

/// Returns a pixel of the image.
Pixel ImagePixel(int x, int yFromTop) {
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
        if (x < 16 && y < 8) pixel = ImagePixel(x, y);
        if (x >= 20 && x < 28 && y >= 4 && y < 20) pixel = ImagePixel(y - 4, 27 - x);
        for (const int channel : {pixel.r, pixel.g, pixel.b, pixel.a})
          image.pixels.push_back(static_cast<std::uint8_t>(channel));
      }
    }
    return graphics.CreateTexture(image, {.wrap = WrapMode::Clamp, .filter = FilterMode::Nearest});
  }

  /// Draws the particles on a gray background, with the effect's origin in the center.
  Image Draw(ParticleRenderer& renderer, const std::vector<Particle>& particles) {
    {
      Painter painter(graphics, window->BackBuffer(), {.size = Size / 2});
      painter.Clear({0.5F, 0.5F, 0.5F, 1});
      renderer.DrawParticles(painter, {}, particles);
      painter.Flush();
      drawCalls = painter.DrawCallCount();
    }
    return graphics.ReadPixels(*window->BackBuffer());
  }

  Window* const window = Plotvane::Testing::SharedWindow(Size, Size);
  Graphics& graphics = window->GetGraphics();
  const TexturePtr atlas = MakeAtlas();
  ShaderParticleRenderer uniforms{graphics, atlas};
  MeshUpdateRenderer meshes{graphics, atlas};
  int drawCalls = 0;
};

/// Returns an emitter that creates many particles in an area as large as the screen.
std::string BurstEmitter(int particleCount, const std::string& more) {
  const std::string number = std::to_string(particleCount);
  return "{\"spawnCountMin\": " + number + ", \"spawnCountMax\": " + number +
         R"(, "core": {"type": "box", "params": {"width": 32, "height": 32}}, )" + more + "}";
}

TEST_F(ParticleRendererTest, DrawsRotatedAtlasFramesUpright) {
  for (const char* frame : {"flat", "upright"}) {
    TestEffect test(R"({"spawnCountMin": 1, "spawnCountMax": 1, )" +
                        ParticleSettings("\"componentID\": \"" + std::string(frame) + "\"") + "}",
                    "", CornersAtlas, atlas);
    for (ParticleRenderer* renderer : std::initializer_list<ParticleRenderer*>{&uniforms, &meshes}) {
      const Image screen = Draw(*renderer, test.RunFrames({0.01F}));
      EXPECT_THAT(PixelAt(screen, 10, 18), IsColor(Red)) << frame;
      EXPECT_THAT(PixelAt(screen, 22, 18), IsColor(Green)) << frame;
      EXPECT_THAT(PixelAt(screen, 10, 13), IsColor(Blue)) << frame;
      EXPECT_THAT(PixelAt(screen, 22, 13), IsColor(White)) << frame;
      EXPECT_THAT(PixelAt(screen, 6, 13), IsColor({128, 128, 128})) << frame;
    }
  }
}

TEST_F(ParticleRendererTest, AnimationKeepsSizeOfFirstFrame) {
  TestEffect test(
      R"({"spawnCountMin": 1, "spawnCountMax": 1, )" +
          ParticleSettings(R"("componentType": 1, "componentID": "blink", "componentParams": {"anchorX": 0.5,
                              "anchorY": 0.5, "animationSpeedMin": 1, "animationSpeedMax": 1})") +
          "}",
      "", CornersAtlas, atlas);
  test.RunFrames({0.01F});
  const Image screen = Draw(uniforms, test.RunFrames({1}));
  EXPECT_THAT(PixelAt(screen, 9, 19), IsColor(Red));
  EXPECT_THAT(PixelAt(screen, 22, 13), IsColor(Red));
  EXPECT_THAT(PixelAt(screen, 6, 13), IsColor({128, 128, 128}));
}

TEST_F(ParticleRendererTest, SupportsNormalAndAdditiveBlending) {
  const auto drawParticle = [&](ParticleRenderer& renderer, const std::string& settings) {
    TestEffect test(R"({"spawnCountMin": 1, "spawnCountMax": 1, )" +
                        ParticleSettings(R"("componentID": "flat", "useTint": true, "tintStart": 16744448,
                                        "tintEnd": 16744448, "useAlpha": true, "alphaStartMin": 0.5,
                                        "alphaStartMax": 0.5, "alphaEndMin": 0.5, "alphaEndMax": 0.5, )" +
                                         settings) +
                        "}",
                    "", CornersAtlas, atlas);
    return PixelAt(Draw(renderer, test.RunFrames({0.01F})), 22, 13);
  };
  for (ParticleRenderer* renderer : std::initializer_list<ParticleRenderer*>{&uniforms, &meshes}) {
    renderer->SetTint({1, 1, 1, 1}, 1);
    EXPECT_THAT(drawParticle(*renderer, "\"blendMode\": 0"), IsColor({191, 128, 64}));
    EXPECT_THAT(drawParticle(*renderer, "\"blendMode\": 1"), IsColor({255, 192, 128}));
    renderer->SetTint({0.5F, 1, 1, 1}, 0);
    EXPECT_THAT(drawParticle(*renderer, "\"blendMode\": 0"), IsColor({102, 140, 140}));
  }
}

TEST_F(ParticleRendererTest, DrawsDebugPointsAtParticlePositions) {
  DebugPointRenderer renderer(graphics);
  TestEffect test(R"({"spawnCountMin": 1, "spawnCountMax": 1, )" +
                  ParticleSettings(R"("useTint": true, "tintStart": 65280, "tintEnd": 65280)") + "}");
  const Image screen = Draw(renderer, test.RunFrames({0.01F}));
  EXPECT_THAT(PixelAt(screen, 16, 16), IsColor(Green));
  EXPECT_THAT(PixelAt(screen, 18, 16), IsColor({128, 128, 128}));
}

TEST_F(ParticleRendererTest, BothParticleRenderersDrawSameImage) {
  const std::string appearance = R"("useRotation": true, "randomStartRotation": true, "useScale": true,
      "scaleXStartMin": 0.1, "scaleXStartMax": 1, "scaleYStartMin": 0.2, "scaleYStartMax": 0.5, "useAlpha": true,
      "alphaStartMin": 0.2, "alphaStartMax": 1.2, "useTint": true, "tintStart": 16777215, "tintEnd": 4210752,
      "componentParams": {"anchorX": 0.2, "anchorY": 0.9}, )";
  TestEffect test(
      BurstEmitter(180,
                   R"("childs": [{"id": 2}], )" + ParticleSettings(appearance + R"("componentID": "flat")")) +
          ", " +
          BurstEmitter(170, R"("id": 2, )" +
                                ParticleSettings(appearance + R"("componentID": "upright", "blendMode": 2)")),
      "", CornersAtlas, atlas);
  std::vector<Particle> particles = test.RunFrames({0.5F});
  ASSERT_EQ(particles.size(), 350);
  const Image drawnByShader = Draw(uniforms, particles);
  EXPECT_EQ(drawCalls, 3) << "a draw call has at most 170 particles";
  const Image drawnWithMesh = Draw(meshes, particles);
  EXPECT_EQ(drawCalls, 1);
  int differentPixels = 0;
  for (int i = 0; i < Size * Size; ++i)
    differentPixels += !testing::Matches(IsColor(PixelAt(drawnByShader, i % Size, i / Size), 8))(
        PixelAt(drawnWithMesh, i % Size, i / Size));
  EXPECT_LT(differentPixels, Size * Size / 50) << "rounding may change a few pixels at the edges";
}

}  // namespace
}  // namespace Plotvane::Particles::Testing
