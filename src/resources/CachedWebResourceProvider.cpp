#include "resources/CachedWebResourceProvider.h"

#include "platform/files/Files.h"

namespace Plotvane {
namespace {

/// Returns the URL in Base64. If that isn't a valid file name, returns the URL's MD5 hash instead.
std::string CacheFileName(const std::string& url) {
  std::string base64 = ToBase64(AsBytes(url));
  return Files::IsValidFileName(base64) ? base64 : Md5Hex(AsBytes(url));
}

}  // namespace

CachedWebResourceProvider::CachedWebResourceProvider(RequestQueue requests, std::filesystem::path cacheFolder)
    : WebResourceProvider(std::move(requests)), cacheFolder(std::move(cacheFolder)) {}

void CachedWebResourceProvider::LoadDataImplementation(const std::string& path,
                                                       const BytesCallback& onLoaded) {
  if (auto data = Files::Read(cacheFolder / CacheFileName(path))) return onLoaded(std::move(data));
  Download(path, onLoaded);
}

void CachedWebResourceProvider::ReloadDataImplementation(const std::string& path,
                                                         const BytesCallback& onLoaded) {
  // Delete the file first: if the download fails, the next load must not find the unusable file again.
  std::error_code ignoredError;
  std::filesystem::remove(cacheFolder / CacheFileName(path), ignoredError);
  Download(path, onLoaded);
}

void CachedWebResourceProvider::Download(const std::string& path, const BytesCallback& onLoaded) {
  // Errors while writing are ignored: the file is downloaded again next time.
  const auto store =
      [file = cacheFolder / CacheFileName(path)](const HttpResponse& response) -> std::optional<HttpRequest> {
    if (response.Succeeded()) Files::Write(file, response.body);
    return std::nullopt;
  };
  DownloadFile(path, store, onLoaded);
}

}  // namespace Plotvane
