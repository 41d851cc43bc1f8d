#pragma once

#include <functional>
#include <memory>

#include "media/Media.h"
#include "resources/LoadableResource.h"
#include "skeletons/SkeletonMesh.h"

namespace Plotvane::Skeletons {

/// What all characters made from the same files share. Their tint, too: it has always been that of the files.
struct SpineCharacter {
  ModelPtr model;
  SkeletonMaterials materials;
};

/// A skeleton file and its atlas, in this order, with the pictures that the atlas names. All of it is read
/// beside the main thread.
class SpineLoader : public LoadableResource<SpineCharacter> {
 public:
  explicit SpineLoader(Media& media) : media(media) {}

  void Load(const KeyParts& keyParts, std::function<void()> onLoaded) override;

 private:
  struct Files;

  void LoadAtlas(const std::shared_ptr<Files>& files);
  void LoadPages(const std::shared_ptr<Files>& files);
  void Finish(Files& files);

  Media& media;
};

}  // namespace Plotvane::Skeletons
