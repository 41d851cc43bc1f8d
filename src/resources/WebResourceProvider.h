#pragma once

#include <string>

#include "platform/net/RequestQueue.h"
#include "resources/ResourceProvider.h"

namespace Plotvane {

/// Fetches each resource anew. Paths are relative to a base address, or full addresses.
class WebResourceProvider : public ResourceProvider {
 public:
  /// Maximum number of simultaneous requests of all providers of this type: the size of the queue that they
  /// share.
  static constexpr int MaxRequests = 9;

  /// A base that is no full address counts as none: then every path is taken as an address. Full addresses
  /// outside the base are refused unless `allowAnyUrl`.
  explicit WebResourceProvider(RequestQueue requests, std::string baseUrl = {}, bool allowAnyUrl = false);

 protected:
  void LoadDataImplementation(const std::string& path, const BytesCallback& onLoaded) override;
  /// The address that would be asked.
  std::optional<std::string> TryGetPathImplementation(const std::string& path) override;

  /// `inspect` as in HttpRequest.
  void Fetch(const std::string& url, std::function<std::optional<HttpRequest>(HttpResponse&)> inspect,
             const BytesCallback& onLoaded);

 private:
  RequestQueue requests;
  std::string baseUrl;
  bool allowAnyUrl;
};

}  // namespace Plotvane
