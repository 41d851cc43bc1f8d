#include "resources/CachedWebResourceProvider.h"

#include "platform/files/Files.h"

namespace Plotvane {
namespace {

/// The address itself where it makes a valid name, else a digest of it.
std::string CacheFileName(const std::string& url) {
  std::string name = ToBase64(AsBytes(url));
  return Files::IsPlainName(name) ? name : Md5Hex(AsBytes(url));
}

}  // namespace

CachedWebResourceProvider::CachedWebResourceProvider(RequestQueue requests, std::filesystem::path cacheFolder)
    : WebResourceProvider(std::move(requests)), cacheFolder(std::move(cacheFolder)) {}

void CachedWebResourceProvider::LoadDataImplementation(const std::string& path,
                                                       const BytesCallback& onLoaded) {
  const std::filesystem::path file = cacheFolder / CacheFileName(path);
  if (auto data = Files::Read(file)) return onLoaded(std::move(data));
  // A file that can't be kept is fetched again next time.
  const auto store = [file](const HttpResponse& response) -> std::optional<HttpRequest> {
    if (response.Succeeded()) Files::Write(file, response.body);
    return std::nullopt;
  };
  Fetch(path, store, onLoaded);
}

}  // namespace Plotvane
