#include "nodes/VideoLoader.h"

#include <filesystem>
#include <memory>

namespace Plotvane {

void VideoLoader::Load(const KeyParts& keyParts, std::function<void()> onLoaded) {
  const std::string& name = keyParts.front();
  if (!loop) {
    const std::string path = media.provider.TryGetPath(name).value_or("");
    // The path can also be a web address. Such a video is downloaded below.
    std::error_code ignored;
    if (!path.empty() && std::filesystem::is_regular_file(path, ignored)) {
      value = std::make_shared<VideoSource>(path);
      return onLoaded();
    }
  }
  const auto loaded = std::make_shared<std::shared_ptr<VideoSource>>();
  const auto storeBytes = [loaded](std::optional<Bytes> file) {
    if (file) *loaded = std::make_shared<VideoSource>("", std::move(*file));
    return true;
  };
  const auto finish = IfAlive([this, loaded, onLoaded = std::move(onLoaded)] {
    value = std::move(*loaded);
    onLoaded();
  });
  media.ProcessFile(media.provider, name, storeBytes, finish);
}

}  // namespace Plotvane
