#pragma once

#include <filesystem>

#include "resources/WebResourceProvider.h"

namespace Plotvane {

/// Downloads files and caches them in a folder. Cached files never expire. Paths are full URLs.
class CachedWebResourceProvider final : public WebResourceProvider {
 public:
  CachedWebResourceProvider(RequestQueue requests, std::filesystem::path cacheFolder);

 protected:
  void LoadDataImplementation(const std::string& path, const BytesCallback& onLoaded) override;

 private:
  const std::filesystem::path cacheFolder;
};

}  // namespace Plotvane
