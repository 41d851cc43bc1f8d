#pragma once

#include <filesystem>

#include "resources/WebResourceProvider.h"

namespace Plotvane {

/// Keeps what it fetched in a folder and answers from there for good. Paths are full addresses.
class CachedWebResourceProvider final : public WebResourceProvider {
 public:
  CachedWebResourceProvider(RequestQueue requests, std::filesystem::path cacheFolder);

 protected:
  void LoadDataImplementation(const std::string& path, const BytesCallback& onLoaded) override;

 private:
  const std::filesystem::path cacheFolder;
};

}  // namespace Plotvane
