#include "skeletons/spine/SpineAtlas.h"

#include <array>
#include <charconv>
#include <optional>

#include "base/Utf.h"

namespace Plotvane::Skeletons {
namespace {

/// Splits off and returns the text before the first separator, or all of it if there is none. Also removes
/// the separator.
std::string_view ReadUntil(std::string_view& text, char separator) {
  const std::size_t end = text.find(separator);
  const std::string_view token = text.substr(0, end);
  text = end == std::string_view::npos ? std::string_view{} : text.substr(end + 1);
  return token;
}

using Numbers = std::array<float, 4>;

/// Reads up to four integers separated by commas. Missing and invalid ones are 0.
Numbers ReadNumbers(std::string_view text) {
  Numbers numbers{};
  for (float& number : numbers) {
    const std::string_view digits = Trimmed(ReadUntil(text, ','));
    int integer = 0;
    std::from_chars(digits.data(), digits.data() + digits.size(), integer);
    number = static_cast<float>(integer);
  }
  return numbers;
}

/// A region as stored in the file: in pixels, with y pointing down.
struct PackedRegion {
  std::string name;
  /// Position of the image on the page, and its size before it was rotated by `degrees`.
  Vec2 position, size;
  /// The size of the original image, and the width of the margins that were trimmed at its left (x) and
  /// bottom (y).
  Vec2 originalSize, margin;
  /// The rotation of the image on the page, counterclockwise.
  int degrees = 0;

  /// Reads a line of the form "key: value". Older files have "xy", "size", "orig" and "offset" instead of
  /// "bounds" and "offsets".
  void ReadProperty(std::string_view key, std::string_view value) {
    const auto [a, b, c, d] = ReadNumbers(value);
    if (key == "bounds" || key == "xy") position = {a, b};
    if (key == "bounds") size = {c, d};
    if (key == "size") size = {a, b};
    if (key == "offsets" || key == "offset") margin = {a, b};
    if (key == "offsets") originalSize = {c, d};
    if (key == "orig") originalSize = {a, b};
    if (key == "rotate") degrees = value == "true" ? 90 : static_cast<int>(a);
  }

  /// Converts the region from pixels to normalized coordinates (0 to 1).
  SpineAtlas::Region ToRegion(const std::shared_ptr<const Page>& page, Vec2 pageSize) const {
    const bool hasOriginalSize = originalSize.x > 0 && originalSize.y > 0;
    const Vec2 original = hasOriginalSize ? originalSize : size;
    const float marginLeft = margin.x, marginTop = original.y - margin.y - size.y;

    // Together, these transforms convert normalized coordinates in the original image to texture coordinates
    // of the page.
    const Affine toOriginalPixels = Affine::Scaling(original);
    const Affine toPackedPixels = Affine::Translation({-marginLeft, -marginTop});
    const Affine toTexture{1 / pageSize.x, 0, 0, -1 / pageSize.y, 0, 1};
    return {.page = page,
            .toPage = toTexture * PackedToPage() * toPackedPixels * toOriginalPixels,
            .upperLeft = {marginLeft / original.x, marginTop / original.y},
            .lowerRight = {(marginLeft + size.x) / original.x, (marginTop + size.y) / original.y}};
  }

 private:
  /// Returns the transform from pixels of the trimmed, unrotated image to pixels of the page.
  Affine PackedToPage() const {
    const auto [x, y] = position;
    if (degrees == 90) return {0, -1, 1, 0, x, y + size.x};
    if (degrees == 180) return {-1, 0, 0, -1, x + size.x, y + size.y};
    if (degrees == 270) return {0, 1, -1, 0, x + size.y, y};
    return Affine::Translation(position);
  }
};

/// Reads an atlas file. The file has a section for each page, separated by empty lines. A section begins with
/// the name and the properties of the page's image. Then each region has a line with its name, followed by
/// its properties ("key: value").
class AtlasReader {
 public:
  Result<SpineAtlas> Read(std::string_view text) {
    while (!text.empty() && error.empty()) ReadLine(ReadUntil(text, '\n'));
    if (error.empty()) EndPage();
    if (!error.empty()) return Fail("atlas: " + error);
    if (atlas.pages.empty()) return Fail("atlas: no pages");
    return std::move(atlas);
  }

 private:
  /// Reads a line: the name of a page or region, or one of its properties. An empty line ends the page.
  void ReadLine(std::string_view rawLine) {
    const std::string_view line = Trimmed(rawLine);
    if (line.empty()) return EndPage();
    if (!page) return BeginPage(rawLine);

    const std::size_t colon = line.find(':');
    const bool isRegionName = colon == std::string_view::npos;
    if (isRegionName) {
      EndRegion();
      region.emplace().name = line;
      return;
    }
    const std::string_view key = Trimmed(line.substr(0, colon)), value = Trimmed(line.substr(colon + 1));
    if (region) {
      region->ReadProperty(key, value);
    } else {
      ReadPageProperty(key, value);
    }
  }

  /// Begins a page with the name of its image, which must lie in the folder of the atlas. Names with trailing
  /// spaces aren't trimmed but rejected, because no image file has such a name.
  void BeginPage(std::string_view line) {
    while (line.ends_with('\r')) line.remove_suffix(1);
    constexpr std::string_view Extension = ".png";
    const std::string_view name = Trimmed(line);
    if (!line.ends_with(Extension) || name.find('/') != std::string_view::npos) {
      error = "\"" + std::string(name) + "\" is not the plain name of a PNG file";
      return;
    }
    page = atlas.pages.emplace_back(std::make_shared<Page>());
    page->name = name.substr(0, name.size() - Extension.size());
    page->filter = FilterMode::Nearest;
  }

  /// Reads a property of the current page, such as "size: 256, 128".
  void ReadPageProperty(std::string_view key, std::string_view value) {
    if (key == "size") {
      const Numbers numbers = ReadNumbers(value);
      pageSize = {numbers[0], numbers[1]};
    }
    if (key == "pma") page->isPremultiplied = value == "true";
    if (key == "filter") {
      page->hasMipmaps = value.starts_with("MipMap");
      if (!value.starts_with("Nearest")) page->filter = FilterMode::Bilinear;
    }
    if (key == "repeat" && value != "none") page->wrap = WrapMode::Repeat;
  }

  void EndRegion() {
    if (!region) return;
    if (pageSize.x <= 0 || pageSize.y <= 0) error = "page \"" + page->name + "\" has no size";
    if (region->size.x <= 0 || region->size.y <= 0) error = "region \"" + region->name + "\" has no size";
    if (error.empty()) atlas.regions.try_emplace(region->name, region->ToRegion(page, pageSize));
    region.reset();
  }

  void EndPage() {
    EndRegion();
    page.reset();
    pageSize = {};
  }

  SpineAtlas atlas;
  std::string error;
  /// The page and the region that the current line belongs to.
  std::shared_ptr<Page> page;
  Vec2 pageSize;
  std::optional<PackedRegion> region;
};

}  // namespace

Result<SpineAtlas> ReadSpineAtlas(std::string_view text) {
  return AtlasReader().Read(text);
}

}  // namespace Plotvane::Skeletons
