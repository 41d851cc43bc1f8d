#pragma once

#include <map>
#include <memory>
#include <optional>
#include <string>

#include "platform/graphics/Geometry.h"
#include "platform/graphics/Texture.h"

namespace Plotvane {

class Media;

/// Pictures take no more memory than is seen of them. Whoever knows in how many pixels of the screen a
/// picture will be shown tells it here before it is loaded; all others come in full.
class PictureSizes {
 public:
  explicit PictureSizes(Media& media) : media(media) {}

  /// The whole picture will be shown in up to so many pixels. One that is there with fewer comes anew, and
  /// takes the place of the old one when it is ready.
  void Expect(const std::string& path, Vec2 pixels);
  /// It is shown in so many now.
  void Show(const TexturePtr& texture, Vec2 pixels);

  /// The most that was expected for a picture that is about to be loaded.
  std::optional<Vec2> Expected(const std::string& path) const;
  void OnLoaded(const std::string& path, const TexturePtr& texture);

 private:
  struct Picture {
    Vec2 pixels;
    /// None before it was loaded.
    std::optional<std::weak_ptr<Texture>> texture;
    bool comesAnew = false;

    bool IsGone() const { return texture && texture->expired(); }
  };

  Media& media;
  std::map<std::string, Picture> pictures;
};

/// How many sixteenths of its width and height a picture needs that is shown in so many pixels: whoever sees
/// it must not miss the rest.
int SixteenthsFor(int width, int height, Vec2 shown);
/// That part of a side, in whole pixels.
constexpr int PartOfSide(int side, int sixteenths) {
  return (side * sixteenths + 15) / 16;
}

}  // namespace Plotvane
