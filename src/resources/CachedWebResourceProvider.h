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
  /// Downloads the file again. A server may have sent another page with status 200, such as the login page of
  /// a public network.
  void ReloadDataImplementation(const std::string& path, const BytesCallback& onLoaded) override;

 private:
  /// Downloads the file and stores it in the cache.
  void Download(const std::string& path, const BytesCallback& onLoaded);

  const std::filesystem::path cacheFolder;
};

}  // namespace Plotvane
