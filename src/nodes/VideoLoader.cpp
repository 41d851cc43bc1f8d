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

void VideoLoader::Load(const KeyParts& keyParts, std::function<void()> onLoaded) {
  const std::string& name = keyParts.front();
  if (!loop) {
    const std::string path = FindLocalFile(media.provider, name);
    if (!path.empty()) {
      // The video player reads the file itself.
      value = std::make_shared<VideoSource>(path);
      return onLoaded();
    }
  }
  ReadIntoMemory(name, std::move(onLoaded));
}

void VideoLoader::ReadIntoMemory(const std::string& name, std::function<void()> onLoaded) {
  // Written by a worker thread, then read by the main thread.
  const auto content = std::make_shared<std::optional<Bytes>>();
  const auto storeContent = [content](std::optional<Bytes> file) {
    *content = std::move(file);
    return true;  // the video isn't decoded yet, so damaged files can't be detected here
  };
  const auto onRead = IfAlive([this, content, onLoaded = std::move(onLoaded)] {
    const bool isFound = content->has_value();
    value = isFound ? std::make_shared<VideoSource>("", std::move(**content)) : nullptr;
    onLoaded();
  });
  media.ProcessFile(media.provider, name, storeContent, onRead);
}

}  // namespace Plotvane
