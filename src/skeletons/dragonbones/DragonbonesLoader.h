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

/// The skeleton and atlas files that were parsed last, so that characters who leave and return needn't be
/// parsed again.
struct ParsedFiles {
  KeyedList<std::shared_ptr<const ArmatureFile>> skeletons{8};
  KeyedList<std::shared_ptr<const AtlasFile>> atlases{32};
};

/// Caches parsed files. Is emptied when the files come from another place, where the same names may belong to
/// other files.
class ParsedFileCache {
 public:
  /// Empty when the files come from another place than before.
  std::shared_ptr<ParsedFiles> Files(const ResourceProvider& provider);

 private:
  std::shared_ptr<ParsedFiles> files;
  std::shared_ptr<const void> origin;
};

/// Loads a skeleton file with its atlases. The first key part is the path of the former, the others are those
/// of the atlases; without them "hero_ske.json" goes with "hero_tex.json".
class DragonbonesLoader : public LoadableResource<const DragonBonesData> {
 public:
  DragonbonesLoader(Media& media, std::shared_ptr<ParsedFileCache> shelf)
      : media(media), shelf(std::move(shelf)) {}

  static KeyParts Key(const std::string& path, const std::vector<std::string>& atlasPaths);
  void Load(const KeyParts& keyParts, std::function<void()> onLoaded) override;

  /// Where the picture of an atlas lies that wasn't named itself.
  static std::string ImagePath(const std::string& atlasPath, const std::string& imageName);

 private:
  Media& media;
  std::shared_ptr<ParsedFileCache> shelf;
};

}  // namespace Plotvane::Skeletons::Dragonbones
