#include <gmock/gmock.h>

#include "CanvasFixture.h"
#include "Pixels.h"
#include "platform/text/DefaultFont.h"
#include "platform/ui/ImageView.h"
#include "platform/ui/Text.h"

namespace Plotvane::Ui {
namespace {

using Testing::IsColor;
using Testing::Pixel;
using Testing::PixelAt;

class DrawingTest : public CanvasTest {
 protected:
  Image Draw(Canvas& drawn) {
    window->GetGraphics().BeginFrame();
    Painter(window->GetGraphics(), window->BackBuffer(), {}).Clear({0, 0, 0, 1});
    drawn.Draw(window->BackBuffer());
    window->GetGraphics().EndFrame();
    return window->GetGraphics().ReadPixels(*window->BackBuffer());
  }
};

TEST_F(DrawingTest, DrawsWithClippingOpacityAndTransform) {
  Element& root = Show(R"(<layer width="fill" height="fill">
      <scroll name="scroll" width="100" height="100"><layer width="100" height="300" fill="#FF0000"/></scroll>
      <layer name="moved" width="100" height="100" fill="#00FF00" opacity="0.5" margin="200 0"/></layer>)");
  Element& moved = *root.Find("moved");
  moved.transform.offset = {0, -100};
  moved.transform.scale = {0.5f, 0.5f};
  RunFrame();
  const Image picture = Draw(*canvas);
  EXPECT_THAT(PixelAt(picture, 50, 1200), IsColor(Pixel{255, 0, 0}));
  EXPECT_THAT(PixelAt(picture, 50, 1170), IsColor(Pixel{0, 0, 0})) << "clipped by the scroll view";
  EXPECT_THAT(PixelAt(picture, 250, 1130), IsColor(Pixel{0, 128, 0}));
  EXPECT_THAT(PixelAt(picture, 220, 1130), IsColor(Pixel{0, 0, 0})) << "the scale has halved the element";
  EXPECT_TRUE(canvas->ElementAt({50, 1200}));
  EXPECT_FALSE(canvas->ElementAt({50, 1100})) << "clipped parts can't be tapped";
}

TEST_F(DrawingTest, DrawsRingAroundControlSelectedWithKeyboard) {
  Element& root = Show(R"(<layer width="fill" height="fill">
      <button width="200" height="100" x="center" y="center" fill="#FF0000">
        <layer name="price" width="40" height="40" x="right" y="center" fill="#0000FF"/></button>
      <scroll width="200" height="100"><button width="200" height="100" fill="#FF0000"/></scroll>
      <slider width="234" y="bottom" value="0.5" color="#FF0000"/></layer>)");
  root.Find("price")->transform.offset = {30, 0};
  const auto selectNextAndDraw = [&] {
    PressKey(EditKey::Tab);
    return Draw(*canvas);
  };
  constexpr Pixel ring{255, 247, 230};
  const Image button = selectNextAndDraw();
  EXPECT_THAT(PixelAt(button, 252, 640), IsColor(ring));
  EXPECT_THAT(PixelAt(button, 257, 640), IsColor(Pixel{0, 0, 0})) << "the gap between ring and button";
  EXPECT_THAT(PixelAt(button, 467, 640), IsColor(Pixel{0, 0, 255})) << "the price tag covers the ring";
  const Image clippedButton = selectNextAndDraw();
  EXPECT_THAT(PixelAt(clippedButton, 2, 1230), IsColor(ring)) << "in front of a button that fills its view";
  const Image slider = selectNextAndDraw();
  EXPECT_THAT(PixelAt(slider, 92, 27), IsColor(ring)) << "around the knob, in front of the track";
}

TEST_F(DrawingTest, KeepsAspectRatioOfImages) {
  // The left half is red, the right half blue.
  Image image{.width = 4, .height = 2};
  for (int i = 0; i < 8; ++i) {
    const bool isLeft = i % 4 < 2;
    for (const int channel : {isLeft ? 255 : 0, 0, isLeft ? 0 : 255, 255})
      image.pixels.push_back(static_cast<std::uint8_t>(channel));
  }
  const auto texture =
      window->GetGraphics().CreateTexture(image, {.wrap = WrapMode::Clamp, .filter = FilterMode::Nearest});
  Element& root = Show(R"(<row><picture name="whole" width="100" height="100" fit="contain"/>
      <picture name="filled" width="100" height="100" fit="cover"/><picture name="free" width="100"/></row>)");
  for (const char* name : {"whole", "filled", "free"}) root.Find<ImageView>(name)->SetTexture(texture);
  RunFrame();
  EXPECT_FLOAT_EQ(root.Find("free")->Bounds().height, 50);
  const Image picture = Draw(*canvas);
  EXPECT_THAT(PixelAt(picture, 25, 1230), IsColor(Pixel{255, 0, 0}));
  EXPECT_THAT(PixelAt(picture, 75, 1230), IsColor(Pixel{0, 0, 255}));
  EXPECT_THAT(PixelAt(picture, 25, 1270), IsColor(Pixel{0, 0, 0}));
  EXPECT_THAT(PixelAt(picture, 125, 1275), IsColor(Pixel{255, 0, 0}));
  EXPECT_THAT(PixelAt(picture, 175, 1185), IsColor(Pixel{0, 0, 255}));
}

TEST_F(DrawingTest, ScalesLayerToSizeOfRenderTarget) {
  Element& layer = Show(
      R"(<layer width="fill" height="fill"><layer name="corner" x="right" y="bottom" width="72" height="72"
      fill="#FF0000"/></layer>)");
  Show(R"(<layer width="fill" height="fill" fill="#00FF00"/>)");
  const auto target = window->GetGraphics().AcquireTarget(400, 200);
  Painter(window->GetGraphics(), target, {}).Clear({0, 0, 0, 0});
  canvas->DrawLayer(layer, target);
  const Image picture = window->GetGraphics().ReadPixels(*target);
  EXPECT_THAT(PixelAt(picture, 385, 15), IsColor(Pixel{255, 0, 0}));
  EXPECT_THAT(PixelAt(picture, 375, 15), IsColor(Pixel{0, 0, 0, 0}));
  RunFrame();
  EXPECT_EQ(layer.Find("corner")->Bounds(), (Rect{648, 0, 72, 72}));
}

TEST_F(DrawingTest, ClipsUnwrappedTextToElementWidth) {
  Element& root = Show(R"(<layer width="fill" height="fill">
      <text name="name" best-fit="20 30" width="200" height="40" wrap="false">Lady Wilhelmina Featherstonehaugh</text></layer>)");
  const auto hasText = [&](int from, int to) {
    const Image picture = Draw(*canvas);
    for (int y = 1240; y < 1280; ++y) {
      for (int x = from; x < to; ++x)
        if (PixelAt(picture, x, y).r > 60) return true;
    }
    return false;
  };
  EXPECT_TRUE(hasText(170, 200));
  EXPECT_FALSE(hasText(201, 720));
  root.Find("name")->SetWidth(Length::Units(600));
  canvas->LayOutNow();
  EXPECT_TRUE(hasText(300, 400)) << "the whole text fits now";
}

/// Returns consecutive Chinese characters as UTF-8.
std::string CharactersFrom(char32_t first, char32_t count) {
  std::string characters;
  for (char32_t letter = first; letter < first + count; ++letter) {
    characters += {static_cast<char>(0xE0 | letter >> 12), static_cast<char>(0x80 | (letter >> 6 & 63)),
                   static_cast<char>(0x80 | (letter & 63))};
  }
  return characters;
}

TEST_F(DrawingTest, TextGlowIsDrawnBehindLetters) {
  auto& text =
      static_cast<Text&>(Show(R"(<text width="fill" fill="#FFFFFF" size="100" color="#000000">HIM</text>)"));
  const Image letters = Draw(*canvas);
  text.color = {1, 1, 1, 1};
  text.glow = {0, 0, 0, 1};
  const Image withGlow = Draw(*canvas);
  int darkPixels = 0, darkenedPixels = 0;
  for (int y = 1150; y < 1280; ++y) {
    for (int x = 0; x < 300; ++x) {
      if (PixelAt(withGlow, x, y).r < 60) ++darkPixels;
      const bool isInLetter = PixelAt(letters, x, y).r == 0;
      if (isInLetter && PixelAt(withGlow, x, y).r < 255) ++darkenedPixels;
    }
  }
  EXPECT_GT(darkPixels, 500) << "around the letters";
  EXPECT_EQ(darkenedPixels, 0) << "in the letters";
}

TEST_F(DrawingTest, RedrawsTextAfterGlyphAtlasOverflow) {
  auto& text = static_cast<Text&>(Show(R"(<text width="fill" color="#FFFFFF"/>)"));
  const auto show = [&](Canvas& drawn, char32_t first, float size) {
    text.SetText(CharactersFrom(first, 60));
    text.SetFontSize(size);
    return Draw(drawn);
  };
  const Image before = show(*canvas, U'一', 30);
  // These glyphs exceed the capacity of the atlas several times.
  for (char32_t first = U'丙'; first < U'丙' + 600; first += 60) show(*canvas, first, 200);
  const Image after = show(*canvas, U'一', 30);
  EXPECT_EQ(before.pixels, after.pixels);
}

TEST_F(DrawingTest, DrawsTextCorrectlyWhenAtlasGrowsDuringFrame) {
  for (char32_t i = 0; i < 4; ++i) {
    auto& text = static_cast<Text&>(Show(R"(<text width="fill" color="#FFFFFF60"/>)"));
    text.SetText(CharactersFrom(U'一' + 40 * i, 18));
    text.SetFontSize(180);
  }
  const Image first = Draw(*canvas);
  EXPECT_EQ(first.pixels, Draw(*canvas).pixels);
  Painter(window->GetGraphics(), window->BackBuffer(), {}).Clear({});
  EXPECT_EQ(first.pixels, Draw(*canvas).pixels);
}

TEST_F(DrawingTest, ScalesGlyphsThatExceedAtlasSize) {
  std::string error;
  const auto font = LoadDefaultFont(error);
  std::vector<ShapedGlyph> letters;
  font->Shape("H", 1, letters);
  GlyphAtlas atlas(window->GetGraphics(), font);
  const auto heightAt = [&](float size) {
    const GlyphAtlas::Entry* entry = atlas.Find(letters.front().id, {.fontSizeInPixels = size});
    if (!entry) {
      atlas.Clear();
      entry = atlas.Find(letters.front().id, {.fontSizeInPixels = size});
    }
    return entry ? entry->height : 0;
  };
  const float small = heightAt(200);
  EXPECT_GT(small, 100);
  for (const float times : {8.0F, 20.0F, 100.0F})
    EXPECT_NEAR(heightAt(200 * times) / small, times, 0.02F * times);
}

TEST_F(DrawingTest, DrawsButtonWithoutTextIfFontIsMissing) {
  Canvas fontless(window->GetGraphics(), nullptr);
  fontless.SetSize(720, 1280);
  std::string error;
  fontless.Root().Add(
      layouts.ReadText("<button fill='#FF0000' width='100' height='100' text='?'/>", "test", error));
  EXPECT_THAT(PixelAt(Draw(fontless), 50, 1230), IsColor(Pixel{255, 0, 0}));
}

}  // namespace
}  // namespace Plotvane::Ui
