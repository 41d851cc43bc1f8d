#include "nodes/VideoLoader.h"

#include <filesystem>
#include <memory>

namespace Plotvane {

namespace {

/// Returns an empty path if the video isn't a local file: its location can also be a URL.
std::string FindLocalFile(ResourceProvider& provider, const std::string& name) {
  const std::string path = provider.TryGetPath(name).value_or("");
  std::error_code ignored;
  const bool isFile = !path.empty() && std::filesystem::is_regular_file(path, ignored);
  return isFile ? path : "";
}

}  // namespace

// Reads the video into memory, except for local files that play only once: the video player reads those
// itself.
void VideoLoader::Load(const KeyParts& keyParts, std::function<void()> onLoaded) {
  const std::string& name = keyParts.front();
  const std::string path = loop ? "" : FindLocalFile(media.provider, name);
  if (!path.empty()) {
    value = std::make_shared<VideoSource>(path);
    return onLoaded();
  }

  // Set by a worker thread, and then moved to `value` by the main thread.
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
