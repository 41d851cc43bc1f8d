#include <filesystem>
#include <numbers>

#include "LogRecorder.h"
#include "Pixels.h"
#include "base/Assets.h"

using namespace Plotvane;
using namespace Plotvane::Testing;

namespace {

class PainterTest : public testing::Test {
 protected:
  Pixel ScreenPixel(int x, int y) { return PixelAt(graphics.ReadPixels(*window->BackBuffer()), x, y); }

  /// Two pixels, red on the left and blue on the right.
  TexturePtr RedAndBlueTexture() {
    return graphics.CreateTexture(
        {.format = PixelFormat::RGB8, .width = 2, .height = 1, .pixels = {255, 0, 0, 0, 0, 255}},
        {.wrap = WrapMode::Clamp, .filter = FilterMode::Nearest});
  }

  Window* const window = SharedWindow(40, 20);
  Graphics& graphics = window->GetGraphics();
  const Camera pixelCamera = Camera::PixelSpace(40, 20);
  const Material material{graphics.FindShader("Copy")};
  LogRecorder log;
};

}  // namespace

TEST_F(PainterTest, BatchesQuadsWithEqualMaterials) {
  constexpr int QuadCount = 30000;
  Painter painter(graphics, window->BackBuffer(), pixelCamera);
  painter.Clear({0, 0, 0, 1});
  for (int i = 0; i < QuadCount; ++i) {
    Material equalMaterial(material.shader);
    equalMaterial.Set("unknown", 0.5f);
    const bool isLast = i == QuadCount - 1;
    painter.DrawQuad(equalMaterial, nullptr, {}, {0, 0, 20, 20}, {},
                     isLast ? Color{0, 1, 0, 1} : Color{1, 0, 0, 1});
  }
  painter.Flush();
  EXPECT_EQ(painter.DrawCallCount(), 2) << "16-bit indices allow 16384 quads per draw call";
  EXPECT_THAT(ScreenPixel(15, 10), IsColor({0, 255, 0})) << "the last quad is on top";
}

TEST_F(PainterTest, DrawsInCallOrder) {
  Painter painter(graphics, window->BackBuffer(), pixelCamera);
  painter.Clear({0, 1, 0, 1});
  painter.DrawQuad(material, graphics.BlackTexture(), {}, {0, 0, 10, 20});
  painter.DrawQuad(material, graphics.WhiteTexture(), {}, {0, 0, 5, 20});
  EXPECT_THAT(ScreenPixel(2, 10), IsColor({255, 255, 255}));
  EXPECT_THAT(ScreenPixel(7, 10), IsColor({0, 0, 0}));
  EXPECT_THAT(ScreenPixel(15, 10), IsColor({0, 255, 0}));
}

TEST_F(PainterTest, AppliesCameraRotationAndMirroring) {
  Painter painter(graphics, window->BackBuffer(),
                  Camera{.position = {100, 50}, .size = 1});  // shows 4 x 2 units
  painter.Clear({0, 0, 0, 1});
  // A rotation by 90 degrees moves a unit square to the left of its lower left corner.
  painter.DrawQuad(material, nullptr,
                   Affine::FromPositionRotationScale({99, 49}, std::numbers::pi_v<float> / 2, {1, 1}),
                   {0, 0, 1, 1}, {}, {1, 0, 0, 1});
  // So does a horizontal reflection.
  painter.DrawQuad(material, nullptr, Affine::FromPositionRotationScale({102, 50}, 0, {-1, 1}), {0, 0, 1, 1},
                   {}, {0, 0, 1, 1});
  EXPECT_THAT(ScreenPixel(5, 5), IsColor({255, 0, 0}));
  EXPECT_THAT(ScreenPixel(15, 5), IsColor({0, 0, 0}));
  EXPECT_THAT(ScreenPixel(35, 15), IsColor({0, 0, 255}));
  EXPECT_THAT(ScreenPixel(25, 15), IsColor({0, 0, 0}));
}

TEST_F(PainterTest, SkipsTransparentAreasOfTextures) {
  // A disc with a soft edge, an opaque rectangle, and otherwise transparent pixels.
  Image image{.width = 300, .height = 260};
  for (int i = 0; i < image.width * image.height; ++i) {
    const int x = i % image.width, y = i / image.width;
    const bool isInRectangle = x >= 130 && x < 290 && y >= 10 && y < 200;
    const int squaredDistance = (x - 60) * (x - 60) + (y - 90) * (y - 90);
    const int discAlpha = std::clamp((40 * 40 - squaredDistance) / 4, 0, 255);
    const int alpha = isInRectangle ? 255 : discAlpha;
    image.pixels.insert(image.pixels.end(), {static_cast<std::uint8_t>(x / 2), static_cast<std::uint8_t>(y),
                                             90, static_cast<std::uint8_t>(alpha)});
  }
  const TexturePtr texture = graphics.CreateTexture(image);
  float drawnFraction = 0;
  for (const auto& areas : {texture->AlphaCoverage().opaque, texture->AlphaCoverage().translucent}) {
    EXPECT_FALSE(areas.empty());
    for (const auto& [min, max] : areas) drawnFraction += (max.x - min.x) * (max.y - min.y);
  }
  EXPECT_LT(drawnFraction, 0.7F);

  const Affine rotated = Affine::FromPositionRotationScale({20, 0}, 0.3F, {1, 1});
  const Rect area{-10, 0, 30, 20};
  const auto drawOnRed = [&](const auto& draw) {
    {
      Painter painter(graphics, window->BackBuffer(), pixelCamera);
      painter.Clear({1, 0, 0, 1});
      draw(painter);
    }
    return graphics.ReadPixels(*window->BackBuffer());
  };
  const Rect unchanged{0, 0, 1, 1}, repeated{0.3F, 0.8F, 2, 1.5F}, mirrored{0.9F, 0, -1.2F, 1};
  for (const Rect& uv : {unchanged, repeated, mirrored}) {
    const Image expected =
        drawOnRed([&](Painter& painter) { painter.DrawQuad(material, texture, rotated, area, uv); });
    const Image drawn = drawOnRed(
        [&](Painter& painter) { painter.DrawTexture(material, texture, rotated, area, uv, {}, true); });
    for (int y = 0; y < 20; ++y) {
      for (int x = 0; x < 40; ++x) {
        ASSERT_THAT(PixelAt(drawn, x, y), IsColor(PixelAt(expected, x, y)))
            << "at " << x << ", " << y << ", compared with the whole texture";
      }
    }
  }
}

TEST_F(PainterTest, NestedClipsIntersect) {
  Painter painter(graphics, window->BackBuffer(), pixelCamera);
  painter.Clear({0, 0, 0, 1});
  painter.PushClip({}, {10, 0, 20, 20});
  painter.PushClip(Affine::Translation({20, 0}), {0, 10, 20, 20});
  painter.Fill(material);
  painter.PopClip();
  painter.PopClip();
  EXPECT_THAT(ScreenPixel(25, 15), IsColor({255, 255, 255}));
  EXPECT_THAT(ScreenPixel(35, 15), IsColor({0, 0, 0})) << "outside the outer clip";
  EXPECT_THAT(ScreenPixel(15, 15), IsColor({0, 0, 0})) << "outside the inner clip";
  painter.Fill(material);
  EXPECT_THAT(ScreenPixel(0, 0), IsColor({255, 255, 255})) << "PopClip removes the clips";
}

TEST_F(PainterTest, BlitIncludesEarlierDrawCalls) {
  Painter painter(graphics, window->BackBuffer(), pixelCamera);
  painter.Clear({0, 0, 1, 1});
  const RenderTargetPtr snapshot = graphics.AcquireTarget(4, 2, PixelFormat::RGB565);
  painter.DrawQuad(material, nullptr, {}, {0, 0, 20, 20}, {}, {1, 0, 0, 1});
  graphics.Blit(window->BackBuffer(), snapshot);
  painter.DrawQuad(material, nullptr, {}, {0, 0, 40, 20}, {}, {0, 1, 0, 1});
  painter.DrawQuad(material, snapshot, {}, {0, 0, 20, 10});
  EXPECT_THAT(ScreenPixel(5, 5), IsColor({255, 0, 0}));
  EXPECT_THAT(ScreenPixel(15, 5), IsColor({0, 0, 255}));
  EXPECT_THAT(ScreenPixel(15, 15), IsColor({0, 255, 0}));
}

TEST_F(PainterTest, TransparentTargetsStorePremultipliedColors) {
  // Half-transparent white looks the same on black whether it's drawn directly or through a render target.
  const RenderTargetPtr target = graphics.AcquireTarget(40, 20);
  {
    Painter painter(graphics, target, pixelCamera);
    painter.Clear({0, 0, 0, 0});
    painter.DrawQuad(material, nullptr, {}, {0, 0, 40, 20}, {}, {1, 1, 1, 0.5f});
  }
  Painter painter(graphics, window->BackBuffer(), pixelCamera);
  painter.Clear({0, 0, 0, 1});
  painter.Fill(Material(material.shader, BlendState::Premultiplied()), target);
  EXPECT_THAT(ScreenPixel(5, 5), IsColor({128, 128, 128}));
}

TEST_F(PainterTest, ReusesReleasedRenderTargets) {
  const int targetsBefore = graphics.RenderTargetsInUse();
  RenderTargetPtr target = graphics.AcquireTarget(30, 30, PixelFormat::RGBA4444);
  const Texture* const firstTarget = target.get();
  Material owner(material.shader);
  owner.Set("_MainTex", TexturePtr(target));
  target.reset();
  EXPECT_EQ(graphics.RenderTargetsInUse(), targetsBefore + 1) << "the material still uses the target";
  const Texture* const secondTarget = graphics.AcquireTarget(30, 30, PixelFormat::RGBA4444).get();
  EXPECT_NE(secondTarget, firstTarget);
  owner = {};
  EXPECT_EQ(graphics.RenderTargetsInUse(), targetsBefore);
  EXPECT_THAT(graphics.AcquireTarget(30, 30, PixelFormat::RGBA4444).get(),
              testing::AnyOf(firstTarget, secondTarget));
  EXPECT_NE(graphics.AcquireTarget(30, 30).get(), firstTarget) << "its format is different";
}

TEST_F(PainterTest, CustomShadersSupportPropertiesKeywordsAndUniformBlocks) {
  const ShaderPtr shader = graphics.CreateShader("Custom.glsl", R"(
#pragma keywords INVERTED
#pragma default _Blue 1
uniform mat3 _Transform;
uniform float _Blue;
uniform sampler2D _ToTexture;
layout(std140) uniform Block { vec4 _Offsets[170]; vec4 _More[170]; };
#ifdef VERTEX
in vec2 position;
in vec4 extra;
out vec4 tint;
void main() {
  int slot = int(extra.x);
  gl_Position = vec4((_Transform * vec3(position + _Offsets[slot].xy, 1.0)).xy, 0.0, 1.0);
  tint = _More[slot];
}
#else
in vec4 tint;
out vec4 result;
void main() {
  result = vec4(tint.rg, _Blue, 1.0) * texture(_ToTexture, vec2(0.0));
#ifdef INVERTED
  result.rgb = 1.0 - result.rgb;
#endif
}
#endif
)");
  ASSERT_TRUE(shader);
  EXPECT_TRUE(shader->HasTexture("_ToTexture"));
  EXPECT_FALSE(shader->HasTexture("_MainTex"));

  Material custom(shader);
  custom.Set("_Offsets", std::vector<Vec4>{{}, {}, {10, 0, 0, 0}});
  custom.Set("_More", std::vector<Vec4>{{}, {}, {1, 0, 0, 0}});
  // The first component of `extra` selects the third element of both arrays.
  Mesh square;
  AddQuad(square, {0, 0, 10, 10});
  for (Vertex& vertex : square.vertices) vertex.extra.x = 2;

  Painter painter(graphics, window->BackBuffer(), pixelCamera);
  painter.Clear({0, 0, 0, 1});
  painter.Draw(custom, nullptr, {}, square);
  custom.Set("_Blue", 0.0f);
  custom.SetKeyword("INVERTED");
  painter.Draw(custom, nullptr, Affine::Translation({10, 0}), square);
  painter.Draw(custom, nullptr, Affine::Translation({20, 0}), square);
  EXPECT_THAT(ScreenPixel(5, 5), IsColor({0, 0, 0})) << "the offset moves the square to the right";
  EXPECT_THAT(ScreenPixel(15, 5), IsColor({255, 0, 255}));
  EXPECT_THAT(ScreenPixel(25, 5), IsColor({0, 255, 255})) << "inverted red, without blue";
  EXPECT_THAT(ScreenPixel(35, 5), IsColor({0, 255, 255})) << "each square has its own transform";
}

TEST_F(PainterTest, LogsFileAndLineOfShaderErrors) {
  EXPECT_FALSE(graphics.CreateShader("Broken.glsl", R"(// line 1
#include "include/Common.glsl"
#ifdef FRAGMENT
void main() {
  result = vec4(undeclared, 1.0);
}
#endif
)"));
  ASSERT_THAT(log.messages, testing::SizeIs(1));
  EXPECT_THAT(log.messages[0], testing::HasSubstr("Broken.glsl:5"));
}

TEST_F(PainterTest, LogsErrorIfShaderIncludesTooManyFiles) {
  std::string includes;
  for (int i = 1; i <= 16; ++i) includes += "#include \"" + std::to_string(i) + ".glsl\"\n";
  const Shader shader("Large.glsl", includes, [](const std::string&) { return "// empty\n"; });
  EXPECT_FALSE(shader.GetProgram({}));
  ASSERT_THAT(log.messages, testing::SizeIs(1));
  EXPECT_THAT(log.messages[0], testing::HasSubstr("Large.glsl:16"));
  EXPECT_THAT(log.messages[0], testing::HasSubstr("at most 16 files"));
}

TEST_F(PainterTest, FindsShadersOnlyInTheShaderFolder) {
  EXPECT_TRUE(graphics.FindShader("Copy"));
  EXPECT_EQ(graphics.FindShader("Copy"), graphics.FindShader("Copy")) << "shaders are cached";
  EXPECT_FALSE(graphics.FindShader("No such shader"));
  EXPECT_FALSE(graphics.FindShader("UI/../Copy"));
  EXPECT_FALSE(graphics.FindShader(AssetPath("shaders/Copy").string()));
  EXPECT_FALSE(graphics.FindShader(""));
}

TEST_F(PainterTest, CompilesAllShaderFiles) {
  const std::filesystem::path folder = AssetPath("shaders");
  for (const auto& entry : std::filesystem::recursive_directory_iterator(folder)) {
    const std::filesystem::path path = entry.path().lexically_relative(folder);
    if (path.extension() != ".glsl" || *path.begin() == "include") continue;
    EXPECT_TRUE(graphics.FindShader((path.parent_path() / path.stem()).string())) << path;
  }
  EXPECT_THAT(log.messages, testing::IsEmpty());
}

TEST_F(PainterTest, DrawsBoxesGlyphsAndBordersInOneDrawCall) {
  Material ui(graphics.FindShader("UI"));
  ui.Set("_AtlasTex",
         graphics.CreateTexture({.format = PixelFormat::Alpha8, .width = 1, .height = 1, .pixels = {0}}));
  // Fill types of the "UI" shader
  constexpr float Glyph = 1, PlainColor = 2;
  const auto setFill = [](Mesh& mesh, float fill) {
    for (Vertex& vertex : mesh.vertices) vertex.extra2.w = fill;
  };
  Mesh image, glyph, border;
  AddBox(image, {0, 0, 20, 20}, {.radius = 8}, {0, 0, 1, 1}, {1, 0, 0, 1});
  AddQuad(glyph, {0, 0, 40, 20});
  setFill(glyph, Glyph);
  AddBox(border, {20, 0, 20, 20}, {.border = 3}, {}, {0, 0, 1, 1});
  setFill(border, PlainColor);

  Painter painter(graphics, window->BackBuffer(), pixelCamera);
  painter.Clear({0, 0, 0, 1});
  for (const Mesh* mesh : {&image, &glyph, &border}) painter.Draw(ui, graphics.WhiteTexture(), {}, *mesh);
  painter.Flush();
  EXPECT_EQ(painter.DrawCallCount(), 1);
  EXPECT_THAT(ScreenPixel(0, 0), IsColor({0, 0, 0})) << "outside the rounded corner";
  EXPECT_THAT(ScreenPixel(0, 10), IsColor({255, 0, 0})) << "at the straight edge";
  EXPECT_THAT(ScreenPixel(10, 10), IsColor({255, 0, 0}));
  EXPECT_THAT(ScreenPixel(22, 10), IsColor({0, 0, 255}));
  EXPECT_THAT(ScreenPixel(30, 10), IsColor({0, 0, 0})) << "inside the border";
}

TEST_F(PainterTest, ImageShaderAppliesSaturationAndTint) {
  Painter painter(graphics, window->BackBuffer(), pixelCamera);
  Material desaturated(graphics.FindShader("Picture"));
  desaturated.Set("_Saturation", 0.0f);
  desaturated.SetKeyword("SATURATION");
  desaturated.Set("_Color", Color{1, 0.5f, 1, 1});
  painter.Fill(desaturated, RedAndBlueTexture());
  EXPECT_THAT(ScreenPixel(5, 5), IsColor({76, 38, 76})) << "red has a luminance of 0.299";
}

TEST_F(PainterTest, TintsOpaqueTextures) {
  // Without a tint, opaque textures are drawn by a faster variant of the shader.
  const TexturePtr orange = graphics.CreateTexture({.width = 1, .height = 1, .pixels = {250, 150, 50, 255}},
                                                   {.wrap = WrapMode::Clamp});
  Painter painter(graphics, window->BackBuffer(), pixelCamera);
  for (const float green : {1.0F, 0.5F}) {
    Material tinted(graphics.FindShader("Picture"));
    tinted.Set("_Color", Color{1, green, 1, 1});
    painter.DrawTexture(tinted, orange, {}, {0, 0, 40, 20}, {0, 0, 1, 1}, {}, true);
    EXPECT_THAT(ScreenPixel(5, 5), IsColor({250, static_cast<std::uint8_t>(150 * green), 50}));
  }
}

TEST_F(PainterTest, ScrollingShaderRepeatsTheTexture) {
  Material scrolling(graphics.FindShader("Scrolling"));
  scrolling.Set("_Offset", Vec4{0.25f, 0, 0, 0});
  Painter painter(graphics, window->BackBuffer(), pixelCamera);
  painter.Fill(scrolling, RedAndBlueTexture());
  EXPECT_THAT(ScreenPixel(5, 5), IsColor({255, 0, 0}));
  EXPECT_THAT(ScreenPixel(15, 5), IsColor({0, 0, 255})) << "moved a quarter to the left";
  EXPECT_THAT(ScreenPixel(35, 5), IsColor({255, 0, 0})) << "the left edge follows the right one";
}

TEST(Geometry, InverseUndoesATransform) {
  const Affine transform = Affine::FromPositionRotationScale({3, -4}, 0.7f, {-2, 5});
  const Vec2 transformed = transform.Apply({11, 13});
  const Vec2 restored = transform.Inverse()->Apply(transformed);
  EXPECT_NEAR(restored.x, 11, 1e-3);
  EXPECT_NEAR(restored.y, 13, 1e-3);
  EXPECT_FALSE(Affine::FromPositionRotationScale({3, -4}, 0.7f, {0, 5}).Inverse())
      << "a scale of 0 can't be undone";
}

TEST(Camera, ScreenToWorldIsInverseOfWorldToScreen) {
  const Camera camera{.position = {7, 8}, .size = 3, .rotation = 0.5f};
  const Vec2 world = camera.ScreenToWorld(camera.WorldToScreen({9, 6}, 640, 360), 640, 360);
  EXPECT_NEAR(world.x, 9, 1e-3);
  EXPECT_NEAR(world.y, 6, 1e-3);
}
