#include "skeletons/dragonbones/AtlasFile.h"

#include "skeletons/JsonHelpers.h"

namespace Plotvane::Skeletons::Dragonbones {

std::shared_ptr<const AtlasFile> AtlasFile::Read(std::string_view text, std::string& error) {
  try {
    const Json json = Json::parse(text);
    Expect(json.is_object(), "the file holds no object");
    const auto atlas = std::make_shared<AtlasFile>();
    atlas->imagePath = Text(json, "imagePath");
    if (atlas->imagePath.empty()) return nullptr;
    atlas->width = Number(json, "width");
    atlas->height = Number(json, "height");
    for (const Json& source : List(json, "SubTexture")) {
      Picture picture{.place = {Number(source, "x"), Number(source, "y"), Number(source, "width"),
                                Number(source, "height")},
                      .isTurned = Flag(source, "rotated", false)};
      picture.frameSize = {Number(source, "frameWidth", picture.place.width),
                           Number(source, "frameHeight", picture.place.height)};
      picture.frameStart = {-Number(source, "frameX"), -Number(source, "frameY")};
      atlas->pictures.try_emplace(Text(source, "name"), picture);
    }
    return atlas;
  } catch (const std::exception& failure) {
    error = failure.what();
    return nullptr;
  }
}

}  // namespace Plotvane::Skeletons::Dragonbones
