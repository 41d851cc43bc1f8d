#include "skeletons/dragonbones/AtlasFile.h"

#include "skeletons/JsonHelpers.h"

namespace Plotvane::Skeletons::Dragonbones {
namespace {

/// Reads where an image lies in the atlas, and how much was trimmed from its transparent edges.
AtlasFile::SubTexture ReadSubTexture(const Json& source) {
  AtlasFile::SubTexture image;
  image.area = {Number(source, "x"), Number(source, "y"), Number(source, "width"), Number(source, "height")};
  image.isRotated = Flag(source, "rotated", false);
  image.untrimmedSize = {Number(source, "frameWidth", image.area.width),
                         Number(source, "frameHeight", image.area.height)};
  // Negate the offset: the file has the position of the untrimmed image relative to the trimmed one.
  image.trimOffset = {-Number(source, "frameX"), -Number(source, "frameY")};
  return image;
}

}  // namespace

// Reads an atlas file: a list of images that are packed into one large image.
std::shared_ptr<const AtlasFile> AtlasFile::Parse(std::string_view text, std::string& error) {
  try {
    const Json json = Json::parse(text);
    Expect(json.is_object(), "the file isn't a JSON object");
    const auto atlas = std::make_shared<AtlasFile>();
    atlas->imagePath = Text(json, "imagePath");
    // Leave `error` empty: an atlas without an image is treated like a missing file.
    if (atlas->imagePath.empty()) return nullptr;
    atlas->width = Number(json, "width");
    atlas->height = Number(json, "height");
    for (const Json& source : List(json, "SubTexture"))
      atlas->subTextures.try_emplace(Text(source, "name"), ReadSubTexture(source));
    return atlas;
  } catch (const std::exception& failure) {
    error = failure.what();
    return nullptr;
  }
}

}  // namespace Plotvane::Skeletons::Dragonbones
