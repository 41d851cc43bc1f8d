#pragma once

#include <functional>
#include <string>

#include "media/Media.h"
#include "resources/LoadableResource.h"

namespace Plotvane {

/// A video as its player takes it: a local file or, when `path` is empty, its bytes.
struct VideoSource {
  std::string path;
  Bytes bytes;

  bool HasPath() const { return !path.empty(); }
};

/// Looped videos are read into memory; others stay where they are when that is a local file.
class VideoLoader : public LoadableResource<VideoSource> {
 public:
  VideoLoader(Media& media, bool loop) : media(media), loop(loop) {}

  void Load(const KeyParts& keyParts, std::function<void()> onLoaded) override;

 private:
  Media& media;
  const bool loop;
};

}  // namespace Plotvane
