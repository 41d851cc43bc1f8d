#include "resources/WebResourceProvider.h"

namespace Plotvane {
namespace {

bool IsFullUrl(const std::string& text) {
  const std::size_t end = text.find("://");
  return end != std::string::npos && end > 0 && text.find_first_of("/?#") > end;
}

}  // namespace

WebResourceProvider::WebResourceProvider(RequestQueue requests, const std::string& newBaseUrl,
                                         bool allowAnyUrl)
    : requests(std::move(requests)), allowAnyUrl(allowAnyUrl) {
  // Ignore an invalid base URL. All paths must be full URLs then.
  if (IsFullUrl(newBaseUrl)) baseUrl = newBaseUrl;
}

/// Returns the full URL for a path. Returns no value if the path is a URL that this provider doesn't allow.
/// Without a base URL, returns every path unchanged.
std::optional<PathOrUrl> WebResourceProvider::TryGetPathImplementation(const std::string& resourcePath) {
  if (baseUrl.empty()) return resourcePath;
  if (!IsFullUrl(resourcePath)) return JoinPath(baseUrl, resourcePath);
  if (allowAnyUrl || resourcePath.starts_with(baseUrl)) return resourcePath;
  return std::nullopt;
}

void WebResourceProvider::LoadDataImplementation(const std::string& path, const BytesCallback& onLoaded) {
  const auto url = TryGetPathImplementation(path);
  if (!url) return onLoaded(std::nullopt);
  DownloadFile(*url, /*inspect=*/{}, onLoaded);
}

void WebResourceProvider::DownloadFile(const std::string& url,
                                       std::function<std::optional<HttpRequest>(HttpResponse&)> inspect,
                                       const BytesCallback& onLoaded) {
  requests.Send({.url = url, .inspect = std::move(inspect)}, [onLoaded](HttpResponse response) {
    onLoaded(response.Succeeded() ? std::optional(std::move(response.body)) : std::nullopt);
  });
}

}  // namespace Plotvane
