#include "nodes/VideoLoader.h"

#include <filesystem>
#include <memory>

namespace Plotvane {

void VideoLoader::Load(const KeyParts& keyParts, std::function<void()> onLoaded) {
  const std::string& name = keyParts.front();
  // A file of the web, say, has a place too, but its bytes are what can be had.
  const std::string path = loop ? "" : media.provider.TryGetPath(name).value_or("");
  std::error_code ignored;
  if (!path.empty() && std::filesystem::is_regular_file(path, ignored)) {
    value = std::make_shared<VideoSource>(path);
    return onLoaded();
  }
  const auto loaded = std::make_shared<std::shared_ptr<VideoSource>>();
  media.ProcessFile(
      media.provider, name,
      [loaded](std::optional<Bytes> file) {
        if (file) *loaded = std::make_shared<VideoSource>("", std::move(*file));
        return true;
      },
      IfAlive([this, loaded, onLoaded = std::move(onLoaded)] {
        value = std::move(*loaded);
        onLoaded();
      }));
}

}  // namespace Plotvane
