#include <filesystem>
#include <fstream>
#include <limits>
#include <random>

#include <gtest/gtest.h>

#include "media/ImageReaders.h"
#include "media/TextureLoader.h"

namespace Plotvane {
namespace {

Bytes ReadFile(const std::filesystem::path& path) {
  std::ifstream in(path, std::ios::binary);
  return {std::istreambuf_iterator<char>(in), {}};
}

/// The files in the data folder. All show the same image: red and green above blue and yellow.
std::vector<std::filesystem::path> SampleFiles() {
  std::vector<std::filesystem::path> files;
  for (const auto& entry : std::filesystem::directory_iterator(TEST_DATA)) files.push_back(entry.path());
  std::ranges::sort(files);
  EXPECT_GT(files.size(), 15u);
  return files;
}

/// Each channel from 0 to 255.
struct Color {
  int red, green, blue, alpha;
};

Color ColorFrom565(int pixel) {
  return {(pixel >> 11 & 31) * 255 / 31, (pixel >> 5 & 63) * 255 / 63, (pixel & 31) * 255 / 31, 255};
}

Color ColorFrom4444(int pixel) {
  return {(pixel >> 12 & 15) * 17, (pixel >> 8 & 15) * 17, (pixel >> 4 & 15) * 17, (pixel & 15) * 17};
}

Color ColorAt(const Image& image, int x, int y) {
  const std::size_t pixelBytes = MipLevelBytes(image.format, 1, 1);
  const std::uint8_t* const pixel = &image.pixels[static_cast<std::size_t>(y * image.width + x) * pixelBytes];
  switch (image.format) {
    case PixelFormat::RGB8:
      return {pixel[0], pixel[1], pixel[2], 255};
    case PixelFormat::RGBA8:
      return {pixel[0], pixel[1], pixel[2], pixel[3]};
    case PixelFormat::BGRA8:
      return {pixel[2], pixel[1], pixel[0], pixel[3]};
    case PixelFormat::RGB565:
      return ColorFrom565(pixel[0] | pixel[1] << 8);
    case PixelFormat::RGBA4444:
      return ColorFrom4444(pixel[0] | pixel[1] << 8);
    default:
      ADD_FAILURE() << "unexpected pixel format " << NameOf(image.format);
      return {};
  }
}

/// Lossy formats change the colors a little.
bool IsSimilar(const Color& a, const Color& b) {
  return std::abs(a.red - b.red) < 8 && std::abs(a.green - b.green) < 8 && std::abs(a.blue - b.blue) < 8 &&
         a.alpha == b.alpha;
}

void ExpectSampleColors(const std::optional<Image>& image, const std::string& name) {
  ASSERT_TRUE(image) << name;
  ASSERT_TRUE(IsComplete(*image)) << name;
  const int right = image->width - 1, top = image->height - 1;
  EXPECT_TRUE(IsSimilar(ColorAt(*image, 0, top), {255, 0, 0, 255})) << name;
  EXPECT_TRUE(IsSimilar(ColorAt(*image, right, top), {0, 255, 0, 255})) << name;
  EXPECT_TRUE(IsSimilar(ColorAt(*image, 0, 0), {0, 0, 255, 255})) << name;
  EXPECT_TRUE(IsSimilar(ColorAt(*image, right, 0), {255, 255, 0, 255})) << name;
}

/// Appends a little-endian number.
void AppendNumber(Bytes& file, std::uint32_t number) {
  for (int i = 0; i < 4; ++i) file.push_back(static_cast<std::uint8_t>(number >> (8 * i)));
}

/// The pixels of a sample image: upper left, upper right, lower left, lower right.
using SamplePixels = std::array<Bytes, 4>;
const SamplePixels RgbPixels{{{255, 0, 0}, {0, 255, 0}, {0, 0, 255}, {255, 255, 0}}};

// OpenGL's numbers of pixel formats.
constexpr std::uint32_t GlRgb = 0x1907, GlRgba = 0x1908, GlRgb565 = 0x8D62, GlRgba4444 = 0x8056,
                        GlRgbDxt1 = 0x83F0;

/// Creates a KTX file with the sample image, bottom row first. Rows need padding: they have 5 pixels.
Bytes CreateKtx(std::uint32_t glFormat, std::uint32_t mipLevels, const SamplePixels& colors) {
  constexpr std::uint32_t ByteOrder = 0x04030201, Width = 5, Height = 4, MetadataBytes = 8;
  Bytes file{0xAB, 'K', 'T', 'X', ' ', '1', '1', 0xBB, '\r', '\n', 0x1A, '\n'};
  for (const std::uint32_t field :
       {ByteOrder, 0u, 1u, 0u, glFormat, 0u, Width, Height, 0u, 0u, 1u, mipLevels, MetadataBytes, 4u, 0u}) {
    AppendNumber(file, field);
  }
  const std::size_t pixelBytes = colors[0].size();
  for (std::uint32_t level = 0; level < std::max(1u, mipLevels); ++level) {
    const std::size_t width = std::max(1u, Width >> level), height = std::max(1u, Height >> level);
    const std::size_t paddedRowBytes = (width * pixelBytes + 3) / 4 * 4;
    AppendNumber(file, static_cast<std::uint32_t>(paddedRowBytes * height));
    for (std::size_t y = 0; y < height; ++y) {
      for (std::size_t x = 0; x < width; ++x) {
        const bool isUpper = y >= height / 2, isRight = x > width / 2;
        const Bytes& color = colors[(isUpper ? 0 : 2) + (isRight ? 1 : 0)];
        file.insert(file.end(), color.begin(), color.end());
      }
      file.resize(file.size() + paddedRowBytes - width * pixelBytes);
    }
  }
  return file;
}

TEST(ImageReaders, DecodeSameImageFromAllFormats) {
  for (const auto& path : SampleFiles()) {
    const auto image = TextureLoader::Decode(ReadFile(path));
    ASSERT_TRUE(image) << path;
    EXPECT_EQ(image->width, 32) << path;
    EXPECT_EQ(image->height, 16) << path;
    // Compressed pixels are decoded by the graphics card, see TextureLoaderTest.
    if (path.filename().string().starts_with("dxt")) continue;
    ExpectSampleColors(image, path);
  }
}

TEST(ImageReaders, DecodeKtxPixelFormats) {
  const SamplePixels rgba{{{255, 0, 0, 255}, {0, 255, 0, 255}, {0, 0, 255, 255}, {255, 255, 0, 255}}};
  const SamplePixels rgb565{{{0, 0xF8}, {0xE0, 0x07}, {0x1F, 0}, {0xE0, 0xFF}}};
  const SamplePixels rgba4444{{{0x0F, 0xF0}, {0x0F, 0x0F}, {0xFF, 0}, {0x0F, 0xFF}}};
  ExpectSampleColors(TextureLoader::Decode(CreateKtx(GlRgb, 0, RgbPixels)), "RGB");
  ExpectSampleColors(TextureLoader::Decode(CreateKtx(GlRgb, 3, RgbPixels)), "RGB with mip levels");
  ExpectSampleColors(TextureLoader::Decode(CreateKtx(GlRgba, 1, rgba)), "RGBA");
  ExpectSampleColors(TextureLoader::Decode(CreateKtx(GlRgb565, 2, rgb565)), "RGB565");
  ExpectSampleColors(TextureLoader::Decode(CreateKtx(GlRgba4444, 1, rgba4444)), "RGBA4444");
  EXPECT_FALSE(TextureLoader::Decode(CreateKtx(GlRgbDxt1, 1, RgbPixels))) << "unsupported format";
}

TEST(ImageReaders, SkipLargestMipLevelsOfDdsFilesOnRequest) {
  const Bytes file = ReadFile(std::filesystem::path(TEST_DATA) / "dxt1.dds");
  const auto all = DdsReader::Decode(file), small = DdsReader::Decode(file, 2);
  ASSERT_TRUE(all && small);
  EXPECT_EQ(all->format, PixelFormat::BC1);
  EXPECT_GT(all->mipLevels, 2);
  EXPECT_EQ(small->mipLevels, all->mipLevels - 2);
  EXPECT_EQ(small->width, 8);
  EXPECT_TRUE(std::equal(small->pixels.rbegin(), small->pixels.rend(), all->pixels.rbegin()))
      << "the remaining levels must be unchanged";
  EXPECT_EQ(DdsReader::Decode(file, 99)->mipLevels, 1) << "the smallest level is never skipped";
}

/// Overwrites 1 to 4 random bytes, mostly in the header with its sizes and offsets.
Bytes CorruptRandomBytes(Bytes file, int round, std::mt19937& random) {
  constexpr std::size_t HeaderBytes = 140;
  const bool corruptsHeader = round % 2 == 0;
  const std::size_t range = corruptsHeader ? std::min(file.size(), HeaderBytes) : file.size();
  for (int i = 0; i <= round % 4; ++i)
    file[random() % range] = static_cast<std::uint8_t>(round % 3 == 0 ? 0xFF : random());
  return file;
}

TEST(ImageReaders, RejectCorruptFiles) {
  std::vector<std::pair<std::string, Bytes>> samples{{"ktx", CreateKtx(GlRgb, 3, RgbPixels)}};
  for (const auto& path : SampleFiles()) samples.emplace_back(path, ReadFile(path));
  std::mt19937 random(1);
  for (const auto& [name, file] : samples) {
    for (std::size_t size = 0; size < file.size(); size += 1 + size / 64) {
      // A copy of the exact size, so that the address sanitizer detects reads beyond its end.
      const Bytes truncated(file.begin(), file.begin() + static_cast<std::ptrdiff_t>(size));
      const auto image = TextureLoader::Decode(truncated);
      EXPECT_FALSE(image && size < file.size() / 2) << name << " truncated to " << size << " bytes";
    }
    for (int round = 0; round < 400; ++round) {
      const auto image = TextureLoader::Decode(CorruptRandomBytes(file, round, random));
      EXPECT_TRUE(!image || IsComplete(*image)) << name << " with random errors";
    }
  }
}

TEST(ImageReaders, TolerateMinorErrorsInJpegFiles) {
  const Bytes file = ReadFile(std::filesystem::path(TEST_DATA) / "baseline.jpg");
  Bytes withExtraBytes = file, withNewVersion = file, withOddScan = file;
  withExtraBytes.insert(withExtraBytes.end() - 2, 5, 0);
  ExpectSampleColors(TextureLoader::Decode(withExtraBytes), "extra bytes before a marker");
  withNewVersion[AsText(file).find("JFIF") + 5] = 2;
  ExpectSampleColors(TextureLoader::Decode(withNewVersion), "unknown JFIF version");
  withOddScan[AsText(file).find("\xFF\xDA") + 12] = 0;
  ExpectSampleColors(TextureLoader::Decode(withOddScan), "unusual scan parameters");
}

TEST(ImageReaders, RejectUnsupportedFiles) {
  const Bytes heic{0, 0, 0, 16, 'f', 't', 'y', 'p', 'm', 'i', 'f', '1', 0, 0, 0, 0};
  EXPECT_TRUE(HeicReader::IsHeic(heic));
  EXPECT_FALSE(TextureLoader::Decode(heic));
  EXPECT_FALSE(TextureLoader::Decode(AsBytes("A text that is no picture at all")));
  EXPECT_FALSE(TextureLoader::Decode({}));
}

constexpr int WideWidth = 4096, WideHeight = 256;

Bytes CreateWidePng() {
  return EncodePng(
      {.width = WideWidth, .height = WideHeight, .pixels = Bytes(std::size_t{4} * WideWidth * WideHeight)});
}

Bytes CreateWideBmp() {
  constexpr std::uint32_t HeadersSize = 54, InfoHeaderSize = 40, PlanesAndBits = 32u << 16 | 1u;
  Bytes file{'B', 'M'};
  for (const std::uint32_t field : {0u, 0u, HeadersSize, InfoHeaderSize, std::uint32_t{WideWidth},
                                    std::uint32_t{WideHeight}, PlanesAndBits})
    AppendNumber(file, field);
  file.resize(HeadersSize + std::size_t{4} * WideWidth * WideHeight);
  return file;
}

TEST(ImageReaders, DecodeOnlyVisiblePartOfWideImages) {
  const ImageVisibility secondQuarter{.area = {0.25F, 0, 0.25F, 1}};
  EXPECT_EQ(TextureLoader::Decode(CreateWidePng(), secondQuarter)->width, WideWidth / 4);
  const auto bmp = TextureLoader::Decode(CreateWideBmp(), secondQuarter);
  ASSERT_TRUE(bmp);
  EXPECT_EQ(bmp->width, WideWidth / 4);
  EXPECT_TRUE(bmp->generateMipmaps) << "without mipmaps, fine lines would disappear";
}

TEST(ImageReaders, LoadWholeImageIfVisibleAreaIsNotFinite) {
  const Bytes file = CreateWidePng();
  constexpr float Nan = std::numeric_limits<float>::quiet_NaN();
  constexpr float Infinity = std::numeric_limits<float>::infinity();
  for (const Rect& area :
       {Rect{Nan, 0, 1, 1}, {0, Nan, 1, Nan}, {-Infinity, 0, Infinity, 1}, {3e38F, 0, Infinity, 1}})
    EXPECT_EQ(TextureLoader::Decode(file, {.area = area})->width, WideWidth) << area.x << ", " << area.width;
}

}  // namespace
}  // namespace Plotvane
