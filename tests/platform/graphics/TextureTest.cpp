#include <png.h>

#include "LogRecorder.h"
#include "Pixels.h"

using namespace Plotvane;
using namespace Plotvane::Testing;

namespace {

constexpr Pixel Red{255, 0, 0}, Green{0, 255, 0}, Blue{0, 0, 255}, White{255, 255, 255};
/// Colors of the test image: lower left, lower right, upper left, upper right.
constexpr Pixel QuadrantColors[] = {Red, Green, Blue, White};

Bytes LittleEndianWord(int value) {
  return {static_cast<std::uint8_t>(value & 255), static_cast<std::uint8_t>(value >> 8)};
}

Bytes Concatenate(std::initializer_list<Bytes> parts) {
  Bytes result;
  for (const Bytes& part : parts) result.insert(result.end(), part.begin(), part.end());
  return result;
}

Bytes EncodeRgb565(std::uint8_t r, std::uint8_t g, std::uint8_t b) {
  return LittleEndianWord((r >> 3) << 11 | (g >> 2) << 5 | b >> 3);
}

/// Returns a BC1 block of 4 x 4 pixels: its two colors are equal, and all pixels use the first one.
Bytes EncodeBc1(std::uint8_t r, std::uint8_t g, std::uint8_t b) {
  const Bytes color = EncodeRgb565(r, g, b), pixelIndices(4, 0);
  return Concatenate({color, color, pixelIndices});
}

/// Returns an ETC block of 4 x 4 pixels, with 5 bits per channel and no differences between its two halves.
Bytes EncodeEtc(std::uint8_t r, std::uint8_t g, std::uint8_t b) {
  // Selects this mode. In ETC2 with 1-bit alpha, the same bit means that the block is opaque.
  constexpr std::uint8_t DifferentialMode = 2;
  const auto highestFiveBits = [](std::uint8_t channel) { return static_cast<std::uint8_t>(channel & 0xF8); };
  const Bytes header{highestFiveBits(r), highestFiveBits(g), highestFiveBits(b), DifferentialMode};
  const Bytes pixelIndices(4, 0);
  return Concatenate({header, pixelIndices});
}

Bytes EncodeHalfFloats(std::initializer_list<std::uint8_t> channels) {
  constexpr int One = 0x3C00;
  Bytes result;
  for (const std::uint8_t channel : channels)
    result = Concatenate({result, LittleEndianWord(channel == 255 ? One : 0)});
  return result;
}

// Blocks that contain only the alpha channel.
const Bytes Bc3OpaqueAlpha{255, 255, 0, 0, 0, 0, 0, 0};
const Bytes Etc2OpaqueAlpha{255, 0, 0, 0, 0, 0, 0, 0};

/// Returns one opaque pixel, or one block for compressed formats. The channels of the color must be 0 or 255.
Bytes EncodeColor(PixelFormat format, const Pixel& color) {
  const auto r = static_cast<std::uint8_t>(color.r), g = static_cast<std::uint8_t>(color.g),
             b = static_cast<std::uint8_t>(color.b);
  switch (format) {
    case PixelFormat::RGB8:
      return {r, g, b};
    case PixelFormat::RGBA8:
      return {r, g, b, 255};
    case PixelFormat::BGRA8:
      return {b, g, r, 255};
    case PixelFormat::RGB565:
      return EncodeRgb565(r, g, b);
    case PixelFormat::RGBA4444:
      return LittleEndianWord((r >> 4) << 12 | (g >> 4) << 8 | (b >> 4) << 4 | 15);
    case PixelFormat::ARGB4444:
      return LittleEndianWord(15 << 12 | (r >> 4) << 8 | (g >> 4) << 4 | b >> 4);
    case PixelFormat::RGBA16F:
      return EncodeHalfFloats({r, g, b, 255});
    case PixelFormat::BC1:
      return EncodeBc1(r, g, b);
    case PixelFormat::BC3:
      return Concatenate({Bc3OpaqueAlpha, EncodeBc1(r, g, b)});
    case PixelFormat::ETC2RGBA8:
      return Concatenate({Etc2OpaqueAlpha, EncodeEtc(r, g, b)});
    default:
      return EncodeEtc(r, g, b);
  }
}

/// Returns an image of 2 x 2 pixels, or 2 x 2 blocks for compressed formats, with the `QuadrantColors`.
Image FourColorImage(PixelFormat format) {
  const bool hasBlocks = MipLevelBytes(format, 1, 1) == MipLevelBytes(format, 4, 4);
  const int side = hasBlocks ? 8 : 2;
  Image image{.format = format, .width = side, .height = side};
  for (const Pixel& color : QuadrantColors) {
    const Bytes encoded = EncodeColor(format, color);
    image.pixels.insert(image.pixels.end(), encoded.begin(), encoded.end());
  }
  return image;
}

class TextureTest : public testing::Test {
 protected:
  Window* const window = SharedWindow(20, 20);
  Graphics& graphics = window->GetGraphics();
  LogRecorder log;
};

}  // namespace

TEST_F(TextureTest, DisplaysTheSameImageInAllFormats) {
  using enum PixelFormat;
  for (const PixelFormat format : {RGB8, RGBA8, BGRA8, RGB565, RGBA4444, ARGB4444, RGBA16F, BC1, BC3, ETC1,
                                   ETC2RGB, ETC2RGBA1, ETC2RGBA8}) {
    SCOPED_TRACE(NameOf(format));
    const TexturePtr texture =
        graphics.CreateTexture(FourColorImage(format), {.filter = FilterMode::Nearest});
    ASSERT_TRUE(texture);
    graphics.Blit(texture, window->BackBuffer());
    const Image screen = graphics.ReadPixels(*window->BackBuffer());
    for (int i = 0; i < 4; ++i) {
      const bool isRight = i % 2 == 1, isUpper = i / 2 == 1;
      EXPECT_THAT(PixelAt(screen, isRight ? 17 : 2, isUpper ? 17 : 2), IsColor(QuadrantColors[i], 10));
    }
  }
  EXPECT_THAT(log.messages, testing::IsEmpty());
}

TEST_F(TextureTest, Alpha8TexturesAreWhiteWithAlpha) {
  const TexturePtr texture = graphics.CreateTexture(
      {.format = PixelFormat::Alpha8, .width = 3, .height = 1, .pixels = {0, 100, 255}});
  const Color texel = graphics.ReadTexel(texture, {0.5f, 0.5f});
  EXPECT_NEAR(texel.r, 1, 0.02);
  EXPECT_NEAR(texel.a, 100 / 255.0, 0.02);
}

TEST_F(TextureTest, UpdateRegionChangesOnlySpecifiedRegion) {
  const TexturePtr texture = graphics.CreateTexture(
      {.format = PixelFormat::Alpha8, .width = 3, .height = 1, .pixels = {0, 100, 255}});
  const Image region{.format = PixelFormat::Alpha8, .width = 1, .height = 1, .pixels = {200}};
  texture->UpdateRegion(1, 0, region);
  EXPECT_NEAR(graphics.ReadTexel(texture, {0.5f, 0.5f}).a, 200 / 255.0, 0.02);
  EXPECT_NEAR(graphics.ReadTexel(texture, {0.99f, 0}).a, 1, 0.02);
  texture->UpdateRegion(3, 0, region);
  EXPECT_THAT(log.messages, testing::SizeIs(1)) << "the region is outside the texture";
}

TEST_F(TextureTest, UsesImageMipmapsWhenDownscaling) {
  // The full size is red, the smaller mip level is blue.
  Image image{.format = PixelFormat::RGB8, .width = 2, .height = 2, .mipLevels = 2};
  for (int i = 0; i < 4; ++i) image.pixels.insert(image.pixels.end(), {255, 0, 0});
  image.pixels.insert(image.pixels.end(), {0, 0, 255});
  const RenderTargetPtr singlePixel = graphics.AcquireTarget(1, 1);
  graphics.Blit(graphics.CreateTexture(image), singlePixel);
  EXPECT_THAT(PixelAt(graphics.ReadPixels(*singlePixel), 0, 0), IsColor(Blue));
}

TEST_F(TextureTest, GeneratesMipmaps) {
  // Black and white columns.
  Image image{.format = PixelFormat::RGBA8, .width = 64, .height = 64, .generateMipmaps = true};
  for (int i = 0; i < 64 * 64; ++i) {
    const std::uint8_t brightness = i % 2 ? 255 : 0;
    image.pixels.insert(image.pixels.end(), {brightness, brightness, brightness, 255});
  }
  const RenderTargetPtr singlePixel = graphics.AcquireTarget(1, 1);
  graphics.Blit(graphics.CreateTexture(image), singlePixel);
  EXPECT_THAT(PixelAt(graphics.ReadPixels(*singlePixel), 0, 0), IsColor({127, 127, 127}));
}

TEST_F(TextureTest, LogsOneMessageForEachRejectedImage) {
  const int tooManyPixels = graphics.MaximumTextureSize() + 1;
  Image large{.format = PixelFormat::Alpha8, .width = tooManyPixels, .height = 1};
  large.pixels.resize(static_cast<std::size_t>(tooManyPixels));
  EXPECT_FALSE(graphics.CreateTexture(large, {.name = "sky.png"}));
  ASSERT_THAT(log.messages, testing::SizeIs(1));
  EXPECT_THAT(log.messages[0],
              testing::AllOf(testing::HasSubstr("sky.png"),
                             testing::HasSubstr(std::to_string(graphics.MaximumTextureSize()))));

  Image unknown{.format = PixelFormat::PVRTC4RGB, .width = 8, .height = 8};
  unknown.pixels.resize(32);
  EXPECT_FALSE(graphics.CreateTexture(unknown));
  EXPECT_FALSE(graphics.CreateTexture({.width = 2, .height = 2, .pixels = {1, 2, 3}}));
  EXPECT_FALSE(graphics.CreateTexture({}));
  EXPECT_THAT(log.messages, testing::SizeIs(4));
}

TEST_F(TextureTest, ReplaceImageCanChangeSizeAndKeepsOldImageOnFailure) {
  const TexturePtr texture = graphics.CreateTexture(FourColorImage(PixelFormat::RGB8));
  EXPECT_TRUE(
      texture->ReplaceImage({.format = PixelFormat::RGB8, .width = 1, .height = 3, .pixels = Bytes(9, 255)}));
  EXPECT_EQ(texture->Height(), 3);
  EXPECT_NEAR(graphics.ReadTexel(texture, {0, 0}).g, 1, 0.02);
  const Image incomplete{.format = PixelFormat::RGB8, .width = 1, .height = 3, .pixels = {0}};
  EXPECT_FALSE(texture->ReplaceImage(incomplete));
  EXPECT_NEAR(graphics.ReadTexel(texture, {0, 0}).g, 1, 0.02);

  EXPECT_FALSE(texture->AlphaCoverage().NeedsBlending()) << "all images were opaque";
  EXPECT_TRUE(texture->ReplaceImage({.width = 1, .height = 1, .pixels = {0, 0, 0, 100}}));
  EXPECT_TRUE(texture->AlphaCoverage().NeedsBlending());
  EXPECT_TRUE(texture->ReplaceImage({.width = 1, .height = 1, .pixels = {0, 0, 0, 255}}));
  EXPECT_TRUE(texture->AlphaCoverage().NeedsBlending()) << "images after a translucent one aren't analyzed";
}

TEST_F(TextureTest, EncodesPngWithTopRowFirst) {
  const Bytes file = EncodePng(FourColorImage(PixelFormat::RGBA8));
  png_image header{.version = PNG_IMAGE_VERSION};
  ASSERT_TRUE(png_image_begin_read_from_memory(&header, file.data(), file.size()));
  header.format = PNG_FORMAT_RGBA;
  Image read{.width = 2, .height = 2, .pixels = Bytes(16)};
  ASSERT_TRUE(png_image_finish_read(&header, nullptr, read.pixels.data(), 0, nullptr));
  // The first row of the file is the top one, and that's the last one of the image.
  EXPECT_THAT(PixelAt(read, 0, 0), IsColor(Blue));
  EXPECT_THAT(PixelAt(read, 1, 1), IsColor(Green));
}
