#pragma once

#include <functional>
#include <memory>

#include "media/Media.h"
#include "resources/LoadableResource.h"
#include "skeletons/SkeletonMesh.h"

namespace Plotvane::Skeletons {

/// A loaded character. All characters that use the same files share this object, including the materials:
/// tinting one of these characters tints all of them.
struct SpineCharacter {
  ModelPtr model;
  SkeletonMaterials materials;
};

/// Loads a skeleton file, its atlas and the images of the atlas. The key parts are the paths of the skeleton
/// file and of the atlas. Files are parsed on worker threads.
class SpineLoader : public LoadableResource<SpineCharacter> {
 public:
  explicit SpineLoader(Media& media) : media(media) {}

  void Load(const ResourceKey& key, std::function<void()> onFinished) override;

 private:
  struct Files;
  using FilesPtr = std::shared_ptr<Files>;

  // The steps of `Load`, in this order.
  void LoadAtlas(const FilesPtr& files);
  void OnFilesParsed(const FilesPtr& files);
  void ReloadSkeleton(const FilesPtr& files);
  void LoadAtlasPages(const FilesPtr& files);
  void SetPageTexture(Page& page, TexturePtr texture);
  /// Creates the character, unless the skeleton or atlas file is missing or invalid. Then calls
  /// `Files::onFinished`.
  void FinishLoading(Files& files);

  Media& media;
};

}  // namespace Plotvane::Skeletons
