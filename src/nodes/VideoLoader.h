#pragma once

#include <functional>
#include <string>

#include "media/Media.h"
#include "resources/LoadableResource.h"

namespace Plotvane {

/// A video to play: either the path of a local file or, if `path` is empty, the content of a file.
struct VideoSource {
  std::string path;
  Bytes bytes;

  bool HasPath() const { return !path.empty(); }
};

/// Prepares a video for playing. Local files that don't loop are played from disk. All other videos are read
/// into memory.
class VideoLoader : public LoadableResource<VideoSource> {
 public:
  VideoLoader(Media& media, bool loop) : media(media), loop(loop) {}

  void Load(const ResourceKey& key, std::function<void()> onLoaded) override;

 private:
  Media& media;
  const bool loop;
};

}  // namespace Plotvane
