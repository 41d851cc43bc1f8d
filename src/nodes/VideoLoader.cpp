#include "nodes/VideoLoader.h"

#include <filesystem>
#include <memory>
#include <optional>
#include <utility>

namespace Plotvane {

namespace {

/// Returns an empty path if the video isn't a local file: its location can also be a URL.
std::string FindLocalFile(ResourceProvider& provider, const std::string& name) {
  const std::string path = provider.TryGetPath(name).value_or("");
  std::error_code ignored;
  const bool isFile = !path.empty() && std::filesystem::is_regular_file(path, ignored);
  return isFile ? path : "";
}

/// Reads a file and passes its content to `onRead`, or no value if the file can't be read.
void ReadFile(Media& media, const std::string& name, std::function<void(std::optional<Bytes>)> onRead) {
  // Written by a worker thread, then read by the main thread.
  const auto content = std::make_shared<std::optional<Bytes>>();
  const auto storeContent = [content](std::optional<Bytes> file) {
    *content = std::move(file);
    return true;  // the video isn't decoded yet, so corrupt files can't be detected here
  };
  media.ProcessFile(media.provider, name, storeContent,
                    [content, onRead = std::move(onRead)] { onRead(std::move(*content)); });
}

}  // namespace

// Prepares a video for playing. If possible, it is played directly from a local file. All other videos are
// read into memory.
void VideoLoader::Load(const ResourceKey& key, std::function<void()> onLoaded) {
  const std::string& name = key.front();
  // Looping videos are always played from memory.
  const std::string path = loop ? "" : FindLocalFile(media.provider, name);
  if (!path.empty()) {
    value = std::make_shared<VideoSource>(path);
    return onLoaded();
  }
  const auto onRead = WrapWithAliveCheck([this, onLoaded = std::move(onLoaded)](std::optional<Bytes> file) {
    value =
        file ? std::make_shared<VideoSource>(VideoSource{.path = "", .bytes = std::move(*file)}) : nullptr;
    onLoaded();
  });
  ReadFile(media, name, onRead);
}

}  // namespace Plotvane
