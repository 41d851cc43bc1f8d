#pragma once

#include <string>

#include "platform/net/RequestQueue.h"
#include "resources/ResourceProvider.h"

namespace Plotvane {

/// Downloads files without caching them. Paths are URLs, or relative to a base URL.
class WebResourceProvider : public ResourceProvider {
 public:
  /// Recommended limit of simultaneous requests for the `RequestQueue`.
  static constexpr int MaxRequests = 9;

  /// `baseUrl`: relative paths are appended to it. If it's empty or not a full URL, all paths must be full
  /// URLs. `allowAnyUrl`: whether to load URLs that don't begin with `baseUrl`.
  explicit WebResourceProvider(RequestQueue requests, const std::string& baseUrl = {},
                               bool allowAnyUrl = false);

 protected:
  void LoadDataImplementation(const std::string& path, const BytesCallback& onLoaded) override;
  /// Returns the URL from which the file is downloaded.
  std::optional<PathOrUrl> TryGetPathImplementation(const std::string& resourcePath) override;

  /// `inspect` checks the response and can send another request: see `HttpRequest::inspect`.
  void DownloadFile(const std::string& url, std::function<std::optional<HttpRequest>(HttpResponse&)> inspect,
                    const BytesCallback& onLoaded);

 private:
  RequestQueue requests;
  std::string baseUrl;
  bool allowAnyUrl;
};

}  // namespace Plotvane
