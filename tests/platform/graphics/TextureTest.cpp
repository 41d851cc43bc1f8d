#include <png.h>

#include "Pixels.h"
#include "base/Log.h"

using namespace Plotvane;
using namespace Plotvane::Testing;

namespace {

constexpr Pixel Red{255, 0, 0}, Green{0, 255, 0}, Blue{0, 0, 255}, White{255, 255, 255};
// Lower left, lower right, upper left, upper right.
constexpr Pixel Corners[] = {Red, Green, Blue, White};

/// One pixel, or one block of 4 x 4 pixels, of a plain colour whose channels are all or nothing.
Bytes Stored(PixelFormat format, const Pixel& c) {
  const auto r = static_cast<std::uint8_t>(c.r), g = static_cast<std::uint8_t>(c.g),
             b = static_cast<std::uint8_t>(c.b);
  const auto word = [](int value) {
    return Bytes{static_cast<std::uint8_t>(value & 255), static_cast<std::uint8_t>(value >> 8)};
  };
  const auto join = [](Bytes first, const Bytes& second) {
    first.insert(first.end(), second.begin(), second.end());
    return first;
  };
  const Bytes bc1 = [&] {
    const Bytes color = word((r >> 3) << 11 | (g >> 2) << 5 | b >> 3);
    return join(join(color, color), {0, 0, 0, 0});
  }();
  // Five bits a channel without a difference; bit 1 of the fourth byte chooses that form, or "opaque".
  const Bytes etc{static_cast<std::uint8_t>(r & 0xf8),
                  static_cast<std::uint8_t>(g & 0xf8),
                  static_cast<std::uint8_t>(b & 0xf8),
                  2,
                  0,
                  0,
                  0,
                  0};
  switch (format) {
    case PixelFormat::RGB8:
      return {r, g, b};
    case PixelFormat::RGBA8:
      return {r, g, b, 255};
    case PixelFormat::BGRA8:
      return {b, g, r, 255};
    case PixelFormat::RGB565:
      return word((r >> 3) << 11 | (g >> 2) << 5 | b >> 3);
    case PixelFormat::RGBA4444:
      return word((r >> 4) << 12 | (g >> 4) << 8 | (b >> 4) << 4 | 15);
    case PixelFormat::ARGB4444:
      return word(15 << 12 | (r >> 4) << 8 | (g >> 4) << 4 | b >> 4);
    case PixelFormat::RGBA16F: {
      const auto half = [&](int value) { return word(value ? 0x3c00 : 0); };
      return join(join(half(r), half(g)), join(half(b), half(255)));
    }
    case PixelFormat::BC1:
      return bc1;
    case PixelFormat::BC3:
      return join({255, 255, 0, 0, 0, 0, 0, 0}, bc1);
    case PixelFormat::ETC2RGBA8:
      return join({255, 0, 0, 0, 0, 0, 0, 0}, etc);
    default:
      return etc;
  }
}

Image FourColors(PixelFormat format) {
  const int size = MipLevelBytes(format, 1, 1) == MipLevelBytes(format, 4, 4) ? 8 : 2;
  Image image{.format = format, .width = size, .height = size};
  for (const Pixel& corner : Corners) {
    const Bytes stored = Stored(format, corner);
    image.pixels.insert(image.pixels.end(), stored.begin(), stored.end());
  }
  return image;
}

class TextureTest : public testing::Test {
 protected:
  TextureTest() {
    oldSink = Log::SetSink([this](Log::Level, std::string_view text) { messages.emplace_back(text); });
  }
  ~TextureTest() override { Log::SetSink(oldSink); }

  Window* const window = SharedWindow(20, 20);
  Graphics& graphics = window->GetGraphics();
  std::vector<std::string> messages;
  Log::Sink oldSink;
};

}  // namespace

TEST_F(TextureTest, EveryFormatShowsTheSamePictureUpright) {
  using enum PixelFormat;
  for (const PixelFormat format : {RGB8, RGBA8, BGRA8, RGB565, RGBA4444, ARGB4444, RGBA16F, BC1, BC3, ETC1,
                                   ETC2RGB, ETC2RGBA1, ETC2RGBA8}) {
    SCOPED_TRACE(NameOf(format));
    const TexturePtr texture = graphics.CreateTexture(FourColors(format), {.filter = FilterMode::Nearest});
    ASSERT_TRUE(texture);
    graphics.Blit(texture, window->Screen());
    const Image shown = graphics.ReadPixels(*window->Screen());
    for (int i = 0; i < 4; ++i) {
      EXPECT_THAT(PixelAt(shown, i % 2 ? 17 : 2, i / 2 ? 17 : 2), IsColor(Corners[i], 10));
    }
  }
  EXPECT_THAT(messages, testing::IsEmpty());
}

TEST_F(TextureTest, OneChannelPicturesAreWhiteWithThatAlpha) {
  const TexturePtr texture = graphics.CreateTexture(
      {.format = PixelFormat::Alpha8, .width = 3, .height = 1, .pixels = {0, 100, 255}});
  const Color texel = graphics.ReadTexel(texture, {0.5f, 0.5f});
  EXPECT_NEAR(texel.r, 1, 0.02);
  EXPECT_NEAR(texel.a, 100 / 255.0, 0.02);

  texture->UpdatePart(1, 0, {.format = PixelFormat::Alpha8, .width = 1, .height = 1, .pixels = {200}});
  EXPECT_NEAR(graphics.ReadTexel(texture, {0.5f, 0.5f}).a, 200 / 255.0, 0.02);
  EXPECT_NEAR(graphics.ReadTexel(texture, {0.99f, 0}).a, 1, 0.02);
  texture->UpdatePart(3, 0, {.format = PixelFormat::Alpha8, .width = 1, .height = 1, .pixels = {200}});
  EXPECT_THAT(messages, testing::SizeIs(1));
}

TEST_F(TextureTest, StoredAndMadeLevelsServeSmallPictures) {
  // The stored small level is blue although the large one is red.
  Image stored{.format = PixelFormat::RGB8, .width = 2, .height = 2, .mipLevels = 2};
  for (int i = 0; i < 4; ++i) stored.pixels.insert(stored.pixels.end(), {255, 0, 0});
  stored.pixels.insert(stored.pixels.end(), {0, 0, 255});
  // Black and white columns.
  Image made{.format = PixelFormat::RGBA8, .width = 64, .height = 64, .generateMipmaps = true};
  for (int i = 0; i < 64 * 64; ++i) {
    const std::uint8_t grey = i % 2 ? 255 : 0;
    made.pixels.insert(made.pixels.end(), {grey, grey, grey, 255});
  }
  const RenderTargetPtr dot = graphics.AcquireTarget(1, 1);
  graphics.Blit(graphics.CreateTexture(stored), dot);
  EXPECT_THAT(PixelAt(graphics.ReadPixels(*dot), 0, 0), IsColor(Blue));
  graphics.Blit(graphics.CreateTexture(made), dot);
  EXPECT_THAT(PixelAt(graphics.ReadPixels(*dot), 0, 0), IsColor({127, 127, 127}));
}

TEST_F(TextureTest, WhatTheDeviceCannotTakeGivesOneMessage) {
  const int tooWide = graphics.MaximumTextureSize() + 1;
  Image large{.format = PixelFormat::Alpha8, .width = tooWide, .height = 1};
  large.pixels.resize(static_cast<std::size_t>(tooWide));
  EXPECT_FALSE(graphics.CreateTexture(large, {.name = "sky.png"}));
  ASSERT_THAT(messages, testing::SizeIs(1));
  EXPECT_THAT(messages[0], testing::AllOf(testing::HasSubstr("sky.png"),
                                          testing::HasSubstr(std::to_string(graphics.MaximumTextureSize()))));

  Image unknown{.format = PixelFormat::PVRTC4RGB, .width = 8, .height = 8};
  unknown.pixels.resize(32);
  EXPECT_FALSE(graphics.CreateTexture(unknown));
  EXPECT_FALSE(graphics.CreateTexture({.width = 2, .height = 2, .pixels = {1, 2, 3}}));
  EXPECT_FALSE(graphics.CreateTexture({}));
  EXPECT_THAT(messages, testing::SizeIs(4));
}

TEST_F(TextureTest, AVideoKeepsItsTextureWhenItsSizeChanges) {
  const TexturePtr texture = graphics.CreateTexture(FourColors(PixelFormat::RGB8));
  EXPECT_TRUE(
      texture->Update({.format = PixelFormat::RGB8, .width = 1, .height = 3, .pixels = Bytes(9, 255)}));
  EXPECT_EQ(texture->Height(), 3);
  EXPECT_NEAR(graphics.ReadTexel(texture, {0, 0}).g, 1, 0.02);
  // A frame that can't be taken leaves the last one.
  EXPECT_FALSE(texture->Update({.format = PixelFormat::RGB8, .width = 1, .height = 3, .pixels = {0}}));
  EXPECT_NEAR(graphics.ReadTexel(texture, {0, 0}).g, 1, 0.02);
}

TEST_F(TextureTest, ScreenshotsStandUpright) {
  const Bytes file = EncodePng(FourColors(PixelFormat::RGBA8));
  png_image header{.version = PNG_IMAGE_VERSION};
  ASSERT_TRUE(png_image_begin_read_from_memory(&header, file.data(), file.size()));
  header.format = PNG_FORMAT_RGBA;
  Image read{.width = 2, .height = 2, .pixels = Bytes(16)};
  ASSERT_TRUE(png_image_finish_read(&header, nullptr, read.pixels.data(), 0, nullptr));
  // PNG files begin with the top row.
  EXPECT_THAT(PixelAt(read, 0, 0), IsColor(Blue));
  EXPECT_THAT(PixelAt(read, 1, 1), IsColor(Green));
}
