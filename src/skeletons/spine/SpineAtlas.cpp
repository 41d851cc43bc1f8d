#include "skeletons/spine/SpineAtlas.h"

#include <array>
#include <charconv>
#include <optional>

#include "base/Utf.h"

namespace Plotvane::Skeletons {
namespace {

/// What stands before the separator, which goes away with it.
std::string_view Cut(std::string_view& text, char separator) {
  const std::size_t end = text.find(separator);
  const std::string_view before = text.substr(0, end);
  text = end == std::string_view::npos ? std::string_view{} : text.substr(end + 1);
  return before;
}

using Numbers = std::array<float, 4>;

/// What isn't a number counts as 0.
Numbers ReadNumbers(std::string_view text) {
  Numbers numbers{};
  for (float& number : numbers) {
    const std::string_view part = Trimmed(Cut(text, ','));
    int whole = 0;
    std::from_chars(part.data(), part.data() + part.size(), whole);
    number = static_cast<float>(whole);
  }
  return numbers;
}

/// A region as the file tells it, in pixels; y goes down.
struct Packed {
  std::string name;
  float x = 0, y = 0, width = 0, height = 0;
  float left = 0, bottom = 0, fullWidth = 0, fullHeight = 0;
  int turned = 0;

  void Read(std::string_view key, std::string_view value) {
    const Numbers numbers = ReadNumbers(value);
    const auto [a, b, c, d] = numbers;
    if (key == "bounds") x = a, y = b, width = c, height = d;
    if (key == "xy") x = a, y = b;
    if (key == "size") width = a, height = b;
    if (key == "offsets") left = a, bottom = b, fullWidth = c, fullHeight = d;
    if (key == "offset") left = a, bottom = b;
    if (key == "orig") fullWidth = a, fullHeight = b;
    if (key == "rotate") turned = value == "true" ? 90 : static_cast<int>(a);
  }

  SpineAtlas::Region Place(const std::shared_ptr<const Page>& page, Vec2 pageSize) {
    if (fullWidth <= 0 || fullHeight <= 0) fullWidth = width, fullHeight = height;
    const float top = fullHeight - bottom - height;
    // From the kept part, upright, to the page: the picture was turned counter-clockwise.
    Affine place = Affine::Translation({x, y});
    if (turned == 90) place = {0, -1, 1, 0, x, y + width};
    if (turned == 180) place = {-1, 0, 0, -1, x + width, y + height};
    if (turned == 270) place = {0, 1, -1, 0, x + height, y};
    return {page,
            Affine{1 / pageSize.x, 0, 0, -1 / pageSize.y, 0, 1} * place * Affine::Translation({-left, -top}) *
                Affine::Scaling({fullWidth, fullHeight}),
            {left / fullWidth, top / fullHeight},
            {(left + width) / fullWidth, (top + height) / fullHeight}};
  }
};

class Reader {
 public:
  Result<SpineAtlas> Read(std::string_view text) {
    while (!text.empty()) {
      const std::string_view raw = Cut(text, '\n'), line = Trimmed(raw);
      const std::size_t colon = line.find(':');
      if (line.empty()) {
        EndPage();
      } else if (!page) {
        if (!BeginPage(raw))
          return Fail("atlas: \"" + std::string(line) + "\" is not the plain name of a PNG file");
      } else if (colon == std::string_view::npos) {
        EndRegion();
        region.emplace().name = line;
      } else if (const auto key = Trimmed(line.substr(0, colon)), value = Trimmed(line.substr(colon + 1));
                 region) {
        region->Read(key, value);
      } else {
        ReadPage(key, value);
      }
      if (!error.empty()) return Fail(error);
    }
    EndPage();
    if (!error.empty()) return Fail(error);
    if (atlas.pages.empty()) return Fail("atlas: no pages");
    return std::move(atlas);
  }

 private:
  /// The pages lie beside the atlas, and blanks behind a name have always kept its file from being found.
  bool BeginPage(std::string_view line) {
    while (line.ends_with('\r')) line.remove_suffix(1);
    const std::string_view name = Trimmed(line);
    if (!line.ends_with(".png") || name.find('/') != std::string_view::npos) return false;
    page = atlas.pages.emplace_back(std::make_shared<Page>());
    page->name = name.substr(0, name.size() - 4);
    page->filter = FilterMode::Nearest;
    return true;
  }

  void ReadPage(std::string_view key, std::string_view value) {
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
    if (pageSize.x <= 0 || pageSize.y <= 0) error = "atlas: page \"" + page->name + "\" has no size";
    if (region->width <= 0 || region->height <= 0)
      error = "atlas: region \"" + region->name + "\" has no size";
    if (error.empty()) atlas.regions.try_emplace(region->name, region->Place(page, pageSize));
    region.reset();
  }

  void EndPage() {
    EndRegion();
    page.reset();
    pageSize = {};
  }

  SpineAtlas atlas;
  std::shared_ptr<Page> page;
  Vec2 pageSize;
  std::optional<Packed> region;
  std::string error;
};

}  // namespace

Result<SpineAtlas> ReadSpineAtlas(std::string_view text) {
  return Reader().Read(text);
}

}  // namespace Plotvane::Skeletons
