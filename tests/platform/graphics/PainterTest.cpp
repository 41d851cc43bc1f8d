#include <filesystem>
#include <numbers>

#include "Pixels.h"
#include "base/Assets.h"
#include "base/Log.h"

using namespace Plotvane;
using namespace Plotvane::Testing;

namespace {

class PainterTest : public testing::Test {
 protected:
  PainterTest() {
    oldSink = Log::SetSink([this](Log::Level, std::string_view text) { messages.emplace_back(text); });
  }
  ~PainterTest() override { Log::SetSink(oldSink); }

  Pixel Shown(int x, int y) { return PixelAt(graphics.ReadPixels(*window->Screen()), x, y); }

  Window* const window = SharedWindow(40, 20);
  Graphics& graphics = window->GetGraphics();
  const Camera pixels = Camera::Pixels(40, 20);
  const Material plain{graphics.FindShader("Copy")};
  std::vector<std::string> messages;
  Log::Sink oldSink;
};

}  // namespace

TEST_F(PainterTest, FewDrawCallsInTheOrderOfTheCalls) {
  Painter painter(graphics, window->Screen(), pixels);
  painter.Clear({0, 0, 0, 1});
  // Equal materials need not be the same one.
  for (int i = 0; i < 30000; ++i) {
    Material equal(plain.shader);
    equal.Set("unknown", 0.5f);
    painter.DrawQuad(equal, nullptr, {}, {0, 0, 20, 20}, {},
                     i == 29999 ? Color{0, 1, 0, 1} : Color{1, 0, 0, 1});
  }
  painter.Flush();
  EXPECT_EQ(painter.DrawCalls(), 2) << "16-bit indices reach 16384 rectangles";

  painter.DrawQuad(plain, graphics.Black(), {}, {0, 0, 10, 20});
  painter.DrawQuad(plain, graphics.White(), {}, {0, 0, 5, 20});
  EXPECT_THAT(Shown(2, 10), IsColor({255, 255, 255}));
  EXPECT_THAT(Shown(7, 10), IsColor({0, 0, 0}));
  EXPECT_THAT(Shown(15, 10), IsColor({0, 255, 0}));
}

TEST_F(PainterTest, TransformsCamerasAndMirroredPictures) {
  Painter painter(graphics, window->Screen(),
                  Camera{.position = {100, 50}, .size = 1});  // 4 x 2 units are seen
  painter.Clear({0, 0, 0, 1});
  // A quarter turn puts the unit square left of its corner, the mirror image right of it again.
  painter.DrawQuad(plain, nullptr, Affine::Placement({99, 49}, std::numbers::pi_v<float> / 2, {1, 1}),
                   {0, 0, 1, 1}, {}, {1, 0, 0, 1});
  painter.DrawQuad(plain, nullptr, Affine::Placement({102, 50}, 0, {-1, 1}), {0, 0, 1, 1}, {}, {0, 0, 1, 1});
  EXPECT_THAT(Shown(5, 5), IsColor({255, 0, 0}));
  EXPECT_THAT(Shown(15, 5), IsColor({0, 0, 0}));
  EXPECT_THAT(Shown(35, 15), IsColor({0, 0, 255}));
  EXPECT_THAT(Shown(25, 15), IsColor({0, 0, 0}));
}

TEST_F(PainterTest, OnlyWhatIsSeenOfAPictureIsDrawn) {
  // A disc with a soft rim that leaves most of the picture empty, and a solid block.
  Image image{.width = 300, .height = 260};
  for (int i = 0; i < image.width * image.height; ++i) {
    const int x = i % image.width, y = i / image.width;
    const int rim = 40 * 40 - (x - 60) * (x - 60) - (y - 90) * (y - 90);
    const int alpha = x >= 130 && x < 290 && y >= 10 && y < 200 ? 255 : std::clamp(rim / 4, 0, 255);
    image.pixels.insert(image.pixels.end(), {static_cast<std::uint8_t>(x / 2), static_cast<std::uint8_t>(y),
                                             90, static_cast<std::uint8_t>(alpha)});
  }
  const TexturePtr texture = graphics.CreateTexture(image);
  float area = 0;
  for (const auto& parts : {texture->Coverage().opaque, texture->Coverage().translucent}) {
    EXPECT_FALSE(parts.empty());
    for (const auto& [from, to] : parts) area += (to.x - from.x) * (to.y - from.y);
  }
  EXPECT_LT(area, 0.7F);

  const Affine turned = Affine::Placement({20, 0}, 0.3F, {1, 1});
  const auto draw = [&](const Rect& uv, bool whole) {
    {
      Painter painter(graphics, window->Screen(), pixels);
      painter.Clear({1, 0, 0, 1});
      if (whole) {
        painter.DrawQuad(plain, texture, turned, {-10, 0, 30, 20}, uv);
      } else {
        painter.DrawTexture(plain, texture, turned, {-10, 0, 30, 20}, uv, {}, true);
      }
    }
    return graphics.ReadPixels(*window->Screen());
  };
  // As it is, repeated, and backwards.
  for (const Rect& uv : {Rect{0, 0, 1, 1}, Rect{0.3F, 0.8F, 2, 1.5F}, Rect{0.9F, 0, -1.2F, 1}}) {
    const Image expected = draw(uv, true), drawn = draw(uv, false);
    for (int i = 0; i < 40 * 20; ++i) {
      ASSERT_THAT(PixelAt(drawn, i % 40, i / 40), IsColor(PixelAt(expected, i % 40, i / 40)))
          << i % 40 << " " << i / 40;
    }
  }
}

TEST_F(PainterTest, ClipsWithinClips) {
  Painter painter(graphics, window->Screen(), pixels);
  painter.Clear({0, 0, 0, 1});
  painter.PushClip({}, {10, 0, 20, 20});
  painter.PushClip(Affine::Translation({20, 0}), {0, 10, 20, 20});
  painter.Fill(plain);
  painter.PopClip();
  painter.PopClip();
  EXPECT_THAT(Shown(25, 15), IsColor({255, 255, 255}));
  EXPECT_THAT(Shown(35, 15), IsColor({0, 0, 0})) << "outside the outer one";
  EXPECT_THAT(Shown(15, 15), IsColor({0, 0, 0})) << "outside the inner one";
  painter.Fill(plain);
  EXPECT_THAT(Shown(0, 0), IsColor({255, 255, 255}));
}

TEST_F(PainterTest, SnapshotsTakenWhileDrawing) {
  Painter painter(graphics, window->Screen(), pixels);
  painter.Clear({0, 0, 1, 1});
  const RenderTargetPtr snapshot = graphics.AcquireTarget(4, 2, PixelFormat::RGB565);
  painter.DrawQuad(plain, nullptr, {}, {0, 0, 20, 20}, {}, {1, 0, 0, 1});
  graphics.Blit(window->Screen(), snapshot);
  painter.DrawQuad(plain, nullptr, {}, {0, 0, 40, 20}, {}, {0, 1, 0, 1});
  painter.DrawQuad(plain, snapshot, {}, {0, 0, 20, 10});
  EXPECT_THAT(Shown(5, 5), IsColor({255, 0, 0}));
  EXPECT_THAT(Shown(15, 5), IsColor({0, 0, 255}));
  EXPECT_THAT(Shown(15, 15), IsColor({0, 255, 0}));
}

TEST_F(PainterTest, TransparentTargetsKeepAUsableAlpha) {
  // Half a white veil drawn into a target and from there onto black looks like one drawn onto it directly.
  const RenderTargetPtr target = graphics.AcquireTarget(40, 20);
  {
    Painter painter(graphics, target, pixels);
    painter.Clear({0, 0, 0, 0});
    painter.DrawQuad(plain, nullptr, {}, {0, 0, 40, 20}, {}, {1, 1, 1, 0.5f});
  }
  Painter painter(graphics, window->Screen(), pixels);
  painter.Clear({0, 0, 0, 1});
  painter.Fill(Material(plain.shader, BlendState::Premultiplied()), target);
  EXPECT_THAT(Shown(5, 5), IsColor({128, 128, 128}));
}

TEST_F(PainterTest, TargetsReturnToThePoolWhenNobodyShowsThem) {
  const int before = graphics.TargetsInUse();
  RenderTargetPtr target = graphics.AcquireTarget(30, 30, PixelFormat::RGBA4444);
  const Texture* first = target.get();
  Material material(plain.shader);
  material.Set("_MainTex", TexturePtr(target));
  target.reset();
  EXPECT_EQ(graphics.TargetsInUse(), before + 1);
  const Texture* second = graphics.AcquireTarget(30, 30, PixelFormat::RGBA4444).get();
  EXPECT_NE(second, first);
  material = {};
  EXPECT_EQ(graphics.TargetsInUse(), before);
  EXPECT_THAT(graphics.AcquireTarget(30, 30, PixelFormat::RGBA4444).get(), testing::AnyOf(first, second));
  EXPECT_NE(graphics.AcquireTarget(30, 30).get(), first);
}

TEST_F(PainterTest, ShadersOfOnesOwn) {
  const ShaderPtr shader = graphics.CreateShader("Own.glsl", R"(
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

  Material material(shader);
  material.Set("_Offsets", std::vector<Vec4>{{}, {}, {10, 0, 0, 0}});
  material.Set("_More", std::vector<Vec4>{{}, {}, {1, 0, 0, 0}});
  Mesh square;
  AddQuad(square, {0, 0, 10, 10});
  for (Vertex& vertex : square.vertices) vertex.extra.x = 2;

  Painter painter(graphics, window->Screen(), pixels);
  painter.Clear({0, 0, 0, 1});
  painter.Draw(material, nullptr, {}, square);
  material.Set("_Blue", 0.0f);
  material.SetKeyword("INVERTED");
  painter.Draw(material, nullptr, Affine::Translation({10, 0}), square);
  EXPECT_THAT(Shown(5, 5), IsColor({0, 0, 0}));
  EXPECT_THAT(Shown(15, 5), IsColor({255, 0, 255}));
  EXPECT_THAT(Shown(25, 5), IsColor({0, 255, 255}));
}

TEST_F(PainterTest, ShaderErrorsNameFileAndLine) {
  EXPECT_FALSE(graphics.CreateShader("Broken.glsl", R"(// line 1
#include "include/Common.glsl"
#ifdef FRAGMENT
void main() {
  result = vec4(colour, 1.0);
}
#endif
)"));
  ASSERT_THAT(messages, testing::SizeIs(1));
  EXPECT_THAT(messages[0], testing::HasSubstr("Broken.glsl:5"));
}

TEST_F(PainterTest, ShadersAreFoundByNameAndNowhereElse) {
  EXPECT_EQ(graphics.FindShader("Copy"), graphics.FindShader("Copy"));
  EXPECT_FALSE(graphics.FindShader("No such shader"));
  EXPECT_FALSE(graphics.FindShader("UI/../Copy"));
  EXPECT_FALSE(graphics.FindShader(AssetPath("shaders/Copy").string()));
  EXPECT_FALSE(graphics.FindShader(""));
}

TEST_F(PainterTest, EveryShaderFileCompiles) {
  const std::filesystem::path folder = AssetPath("shaders");
  for (const auto& entry : std::filesystem::recursive_directory_iterator(folder)) {
    const std::filesystem::path path = entry.path().lexically_relative(folder);
    if (path.extension() != ".glsl" || *path.begin() == "include") continue;
    EXPECT_TRUE(graphics.FindShader((path.parent_path() / path.stem()).string())) << path;
  }
  EXPECT_THAT(messages, testing::IsEmpty());
}

TEST_F(PainterTest, BoxesGlyphsAndPlainColoursInOneDrawCall) {
  Material ui(graphics.FindShader("UI"));
  ui.Set("_AtlasTex",
         graphics.CreateTexture({.format = PixelFormat::Alpha8, .width = 1, .height = 1, .pixels = {0}}));
  const auto fill = [](Mesh& mesh, float kind) {
    for (Vertex& vertex : mesh.vertices) vertex.extra2.w = kind;
  };
  Mesh picture, glyph, rim;
  AddBox(picture, {0, 0, 20, 20}, {.radius = 8}, {0, 0, 1, 1}, {1, 0, 0, 1});
  AddQuad(glyph, {0, 0, 40, 20});
  fill(glyph, 1);
  AddBox(rim, {20, 0, 20, 20}, {.border = 3}, {}, {0, 0, 1, 1});
  fill(rim, 2);

  Painter painter(graphics, window->Screen(), pixels);
  painter.Clear({0, 0, 0, 1});
  for (const Mesh* mesh : {&picture, &glyph, &rim}) painter.Draw(ui, graphics.White(), {}, *mesh);
  painter.Flush();
  EXPECT_EQ(painter.DrawCalls(), 1);
  EXPECT_THAT(Shown(0, 0), IsColor({0, 0, 0})) << "a rounded corner";
  EXPECT_THAT(Shown(0, 10), IsColor({255, 0, 0})) << "a straight edge";
  EXPECT_THAT(Shown(10, 10), IsColor({255, 0, 0}));
  EXPECT_THAT(Shown(22, 10), IsColor({0, 0, 255}));
  EXPECT_THAT(Shown(30, 10), IsColor({0, 0, 0})) << "inside the rim";
}

TEST_F(PainterTest, TintedGreyedAndScrolledPictures) {
  const TexturePtr halves = graphics.CreateTexture(
      {.format = PixelFormat::RGB8, .width = 2, .height = 1, .pixels = {255, 0, 0, 0, 0, 255}},
      {.wrap = WrapMode::Clamp, .filter = FilterMode::Nearest});
  Painter painter(graphics, window->Screen(), pixels);

  Material picture(graphics.FindShader("Picture"));
  picture.Set("_Saturation", 0.0f);
  picture.SetKeyword("SATURATION");
  picture.Set("_Color", Color{1, 0.5f, 1, 1});
  painter.Fill(picture, halves);
  EXPECT_THAT(Shown(5, 5), IsColor({76, 38, 76})) << "red is 0.299 bright";

  // Pictures that hide what lies behind them are drawn in a shorter way, unless they have a tint.
  const TexturePtr orange = graphics.CreateTexture({.width = 1, .height = 1, .pixels = {250, 150, 50, 255}},
                                                   {.wrap = WrapMode::Clamp});
  for (const float green : {1.0F, 0.5F}) {
    Material solid(graphics.FindShader("Picture"));
    solid.Set("_Color", Color{1, green, 1, 1});
    painter.DrawTexture(solid, orange, {}, {0, 0, 40, 20}, {0, 0, 1, 1}, {}, true);
    EXPECT_THAT(Shown(5, 5), IsColor({250, static_cast<std::uint8_t>(150 * green), 50}));
  }

  // A quarter to the left, over and over.
  Material scrolling(graphics.FindShader("Scrolling"));
  scrolling.Set("_Offset", Vec4{0.25f, 0, 0, 0});
  painter.Fill(scrolling, halves);
  EXPECT_THAT(Shown(5, 5), IsColor({255, 0, 0}));
  EXPECT_THAT(Shown(15, 5), IsColor({0, 0, 255}));
  EXPECT_THAT(Shown(35, 5), IsColor({255, 0, 0}));
}

TEST(Geometry, InvertsOnlyWhatCanBeInverted) {
  const Affine map = Affine::Placement({3, -4}, 0.7f, {-2, 5});
  const Vec2 there = map.Apply({11, 13});
  const Vec2 back = map.Inverse()->Apply(there);
  EXPECT_NEAR(back.x, 11, 1e-3);
  EXPECT_NEAR(back.y, 13, 1e-3);
  EXPECT_FALSE(Affine::Placement({3, -4}, 0.7f, {0, 5}).Inverse());

  const Camera camera{.position = {7, 8}, .size = 3, .rotation = 0.5f};
  const Vec2 world = camera.ScreenToWorld(camera.WorldToScreen({9, 6}, 640, 360), 640, 360);
  EXPECT_NEAR(world.x, 9, 1e-3);
  EXPECT_NEAR(world.y, 6, 1e-3);
}
