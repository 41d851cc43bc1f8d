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

/// Every file in the data folder shows the same: red and green over blue and yellow.
std::vector<std::filesystem::path> Samples() {
  std::vector<std::filesystem::path> files;
  for (const auto& entry : std::filesystem::directory_iterator(TEST_DATA)) files.push_back(entry.path());
  std::ranges::sort(files);
  EXPECT_GT(files.size(), 15u);
  return files;
}

struct Color {
  int red, green, blue, alpha;
};

Color At(const Image& image, int x, int y) {
  const std::size_t pixel = static_cast<std::size_t>(y * image.width + x);
  const auto byte = [&](std::size_t size, std::size_t i) { return int{image.pixels[pixel * size + i]}; };
  const int word = image.format == PixelFormat::RGB8 ? 0 : byte(2, 0) | byte(2, 1) << 8;
  const auto bits = [&](int shift, int mask) { return (word >> shift & mask) * 255 / mask; };
  switch (image.format) {
    case PixelFormat::RGB8:
      return {byte(3, 0), byte(3, 1), byte(3, 2), 255};
    case PixelFormat::RGBA8:
      return {byte(4, 0), byte(4, 1), byte(4, 2), byte(4, 3)};
    case PixelFormat::BGRA8:
      return {byte(4, 2), byte(4, 1), byte(4, 0), byte(4, 3)};
    case PixelFormat::RGB565:
      return {bits(11, 31), bits(5, 63), bits(0, 31), 255};
    case PixelFormat::RGBA4444:
      return {bits(12, 15), bits(8, 15), bits(4, 15), bits(0, 15)};
    default:
      ADD_FAILURE() << static_cast<int>(image.format);
      return {};
  }
}

bool IsNear(const Color& a, const Color& b) {
  return std::abs(a.red - b.red) < 8 && std::abs(a.green - b.green) < 8 && std::abs(a.blue - b.blue) < 8 &&
         a.alpha == b.alpha;
}

void ExpectFourColors(const std::optional<Image>& image, const std::string& name) {
  ASSERT_TRUE(image) << name;
  ASSERT_TRUE(IsComplete(*image)) << name;
  const int right = image->width - 1, top = image->height - 1;
  EXPECT_TRUE(IsNear(At(*image, 0, top), {255, 0, 0, 255})) << name;
  EXPECT_TRUE(IsNear(At(*image, right, top), {0, 255, 0, 255})) << name;
  EXPECT_TRUE(IsNear(At(*image, 0, 0), {0, 0, 255, 255})) << name;
  EXPECT_TRUE(IsNear(At(*image, right, 0), {255, 255, 0, 255})) << name;
}

void Add(Bytes& file, std::uint32_t number) {
  for (int i = 0; i < 4; ++i) file.push_back(static_cast<std::uint8_t>(number >> (8 * i)));
}

/// A KTX file of the same picture, its bottom row first, five pixels wide so that rows need filling up.
Bytes MakeKtx(std::uint32_t glFormat, std::uint32_t levels, const std::array<Bytes, 4>& colors) {
  Bytes file{0xAB, 'K', 'T', 'X', ' ', '1', '1', 0xBB, '\r', '\n', 0x1A, '\n'};
  for (const std::uint32_t field :
       {0x04030201u, 0u, 1u, 0u, glFormat, 0u, 5u, 4u, 0u, 0u, 1u, levels, 8u, 4u, 0u}) {
    Add(file, field);
  }
  for (std::uint32_t level = 0; level < std::max(1u, levels); ++level) {
    const std::size_t width = std::max(1u, 5u >> level), height = std::max(1u, 4u >> level);
    const std::size_t row = (width * colors[0].size() + 3) / 4 * 4;
    Add(file, static_cast<std::uint32_t>(row * height));
    for (std::size_t y = 0; y < height; ++y) {
      for (std::size_t x = 0; x < width; ++x) {
        const Bytes& color = colors[(y >= height / 2 ? 0 : 2) + (x > width / 2 ? 1 : 0)];
        file.insert(file.end(), color.begin(), color.end());
      }
      file.resize(file.size() + row - width * colors[0].size());
    }
  }
  return file;
}

const std::array<Bytes, 4> Rgb{{{255, 0, 0}, {0, 255, 0}, {0, 0, 255}, {255, 255, 0}}};

TEST(ImageReaders, EveryFormatShowsTheSamePicture) {
  for (const auto& path : Samples()) {
    const auto image = TextureLoader::Decode(ReadFile(path));
    ASSERT_TRUE(image) << path;
    EXPECT_EQ(image->width, 32) << path;
    EXPECT_EQ(image->height, 16) << path;
    if (path.filename().string().starts_with("dxt")) continue;  // left to the graphics device
    ExpectFourColors(image, path);
  }
  ExpectFourColors(TextureLoader::Decode(MakeKtx(0x1907, 0, Rgb)), "RGB");
  ExpectFourColors(TextureLoader::Decode(MakeKtx(0x1907, 3, Rgb)), "RGB with levels");
  ExpectFourColors(
      TextureLoader::Decode(
          MakeKtx(0x1908, 1, {{{255, 0, 0, 255}, {0, 255, 0, 255}, {0, 0, 255, 255}, {255, 255, 0, 255}}})),
      "RGBA");
  ExpectFourColors(
      TextureLoader::Decode(MakeKtx(0x8D62, 2, {{{0, 0xF8}, {0xE0, 0x07}, {0x1F, 0}, {0xE0, 0xFF}}})),
      "RGB565");
  ExpectFourColors(
      TextureLoader::Decode(MakeKtx(0x8056, 1, {{{0x0F, 0xF0}, {0x0F, 0x0F}, {0xFF, 0}, {0x0F, 0xFF}}})),
      "RGBA4444");
  EXPECT_FALSE(TextureLoader::Decode(MakeKtx(0x83F0, 1, Rgb)));  // DXT1 without alpha
}

TEST(ImageReaders, LevelsOfBlockFormats) {
  const Bytes file = ReadFile(std::filesystem::path(TEST_DATA) / "dxt1.dds");
  const auto all = DdsReader::Decode(file), small = DdsReader::Decode(file, 2);
  ASSERT_TRUE(all && small);
  EXPECT_EQ(all->format, PixelFormat::BC1);
  EXPECT_GT(all->mipLevels, 2);
  EXPECT_EQ(small->mipLevels, all->mipLevels - 2);
  EXPECT_EQ(small->width, 8);
  EXPECT_TRUE(std::equal(small->pixels.rbegin(), small->pixels.rend(), all->pixels.rbegin()));
  EXPECT_EQ(DdsReader::Decode(file, 99)->mipLevels, 1);
}

TEST(ImageReaders, DamagedFilesGiveNoneAndNeverCrash) {
  auto files = Samples();
  std::vector<Bytes> samples{MakeKtx(0x1907, 3, Rgb)};
  for (const auto& path : files) samples.push_back(ReadFile(path));
  std::mt19937 random(1);
  for (std::size_t s = 0; s < samples.size(); ++s) {
    const Bytes& whole = samples[s];
    const std::string name = s == 0 ? "ktx" : files[s - 1].string();
    for (std::size_t size = 0; size < whole.size(); size += 1 + size / 64) {
      // A buffer of its own, so that the sanitizer sees a read past its end.
      const Bytes cut(whole.begin(), whole.begin() + static_cast<std::ptrdiff_t>(size));
      const auto image = TextureLoader::Decode(cut);
      EXPECT_FALSE(image && size < whole.size() / 2) << name << " cut to " << size;
    }
    for (int i = 0; i < 400; ++i) {
      Bytes damaged = whole;
      // Mostly in the header, where sizes and offsets stand.
      for (int j = i % 4; j >= 0; --j) {
        damaged[random() % (i % 2 == 0 ? std::min<std::size_t>(damaged.size(), 140) : damaged.size())] =
            static_cast<std::uint8_t>(i % 3 == 0 ? 0xFF : random());
      }
      const auto image = TextureLoader::Decode(damaged);
      EXPECT_TRUE(!image || IsComplete(*image)) << name;
    }
  }
}

TEST(ImageReaders, OddFiles) {
  // Flaws of JPEG files that are harmless and common.
  const Bytes jpeg = ReadFile(std::filesystem::path(TEST_DATA) / "baseline.jpg");
  Bytes filled = jpeg, newer = jpeg, narrow = jpeg;
  filled.insert(filled.end() - 2, 5, 0);
  ExpectFourColors(TextureLoader::Decode(filled), "filling bytes before a marker");
  newer[AsText(jpeg).find("JFIF") + 5] = 2;
  ExpectFourColors(TextureLoader::Decode(newer), "unknown revision");
  narrow[AsText(jpeg).find("\xFF\xDA") + 12] = 0;
  ExpectFourColors(TextureLoader::Decode(narrow), "odd range of frequencies");
  // A phone's photo: known by its brand, never taken for another format.
  Bytes heic{0, 0, 0, 16, 'f', 't', 'y', 'p', 'm', 'i', 'f', '1', 0, 0, 0, 0};
  EXPECT_TRUE(HeicReader::IsHeic(heic));
  EXPECT_FALSE(TextureLoader::Decode(heic));
  EXPECT_FALSE(TextureLoader::Decode(AsBytes("A text that is no picture at all")));
  EXPECT_FALSE(TextureLoader::Decode({}));
}

TEST(ImageReaders, OfWidePicturesOnlyThePartThatIsSeenIsThere) {
  constexpr int width = 4096, height = 256;
  const Bytes file =
      EncodePng({.width = width, .height = height, .pixels = Bytes(std::size_t{4} * width * height)});
  EXPECT_EQ(TextureLoader::Decode(file, {.area = {0.25F, 0, 0.25F, 1}})->width, width / 4);
  Bytes bmp{'B', 'M'};
  for (const std::uint32_t field :
       {0u, 0u, 54u, 40u, std::uint32_t{width}, std::uint32_t{height}, 32u << 16 | 1u})
    Add(bmp, field);
  bmp.resize(54 + std::size_t{4} * width * height);
  const auto part = TextureLoader::Decode(bmp, {.area = {0.25F, 0, 0.25F, 1}});
  EXPECT_TRUE(part && part->width == width / 4 && part->generateMipmaps) << "fine lines would get lost";
  // An absurd story asks for places that no number tells.
  const float none = std::numeric_limits<float>::quiet_NaN(),
              endless = std::numeric_limits<float>::infinity();
  for (const Rect& part :
       {Rect{none, 0, 1, 1}, {0, none, 1, none}, {-endless, 0, endless, 1}, {3e38F, 0, endless, 1}})
    EXPECT_EQ(TextureLoader::Decode(file, {.area = part})->width, width) << part.x << ", " << part.width;
}

}  // namespace
}  // namespace Plotvane
