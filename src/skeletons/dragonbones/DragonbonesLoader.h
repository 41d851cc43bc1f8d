#pragma once

#include <functional>
#include <memory>
#include <string>
#include <vector>

#include "base/KeyedList.h"
#include "media/Media.h"
#include "resources/LoadableResource.h"
#include "skeletons/dragonbones/DragonBonesData.h"

namespace Plotvane::Skeletons::Dragonbones {

/// The most recently used skeleton and atlas files by path, so that a character who returns to the scene
/// doesn't have to be parsed again.
struct ParsedFiles {
  KeyedList<std::shared_ptr<const ArmatureFile>> skeletons{8};
  KeyedList<std::shared_ptr<const AtlasFile>> atlases{32};
};

/// Caches parsed files until the source of the files changes. Another source may have different files under
/// the same paths.
class ParsedFileCache {
 public:
  /// Returns the cached files, or a new, empty cache if the provider's source has changed since the last
  /// call.
  std::shared_ptr<ParsedFiles> GetFiles(const ResourceProvider& provider);

 private:
  std::shared_ptr<ParsedFiles> files;
  std::shared_ptr<const void> sourceId;
};

/// Loads a skeleton file with its atlases and textures. The first key part is the path of the skeleton file,
/// the others are the paths of the atlases. Without atlas paths, "hero_tex.json" is used for "hero_ske.json".
class DragonbonesLoader : public LoadableResource<const DragonBonesData> {
 public:
  DragonbonesLoader(Media& media, std::shared_ptr<ParsedFileCache> cache)
      : media(media), cache(std::move(cache)) {}

  static ResourceKey MakeResourceKey(const std::string& skeletonPath,
                                     const std::vector<std::string>& atlasPaths);
  void Load(const ResourceKey& key, std::function<void()> onFinished) override;

  /// Returns the path of an atlas image: a PNG file in the folder of the atlas. Only used for an atlas that
  /// isn't listed in the resource key. For the others, `AtlasFile::imagePath` is already the full path.
  static std::string ImagePath(const std::string& atlasPath, const std::string& imageName);

 private:
  Media& media;
  std::shared_ptr<ParsedFileCache> cache;
};

}  // namespace Plotvane::Skeletons::Dragonbones
