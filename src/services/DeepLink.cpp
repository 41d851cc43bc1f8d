#include "services/DeepLink.h"

#include <memory>
#include <string_view>

#include <curl/curl.h>

namespace Plotvane {
namespace {

using CurlText = std::unique_ptr<char, decltype(&curl_free)>;

std::string PartOf(CURLU* url, CURLUPart part) {
  char* text = nullptr;
  const bool exists = curl_url_get(url, part, &text, 0) == CURLUE_OK;
  const CurlText owner(text, curl_free);
  return exists ? text : "";
}

std::string Unescape(std::string_view text) {
  int length = 0;
  const CurlText plain(curl_easy_unescape(nullptr, text.data(), static_cast<int>(text.size()), &length),
                       curl_free);
  return plain ? std::string(plain.get(), static_cast<std::size_t>(length)) : "";
}

/// Up to the separator, which goes too.
std::string_view TakeUntil(char separator, std::string_view& text) {
  const std::size_t end = text.find(separator);
  const std::string_view taken = text.substr(0, end);
  text.remove_prefix(end == text.npos ? text.size() : end + 1);
  return taken;
}

}  // namespace

std::optional<DeepLink> DeepLink::Read(const std::string& link) {
  const std::unique_ptr<CURLU, decltype(&curl_url_cleanup)> url(curl_url(), curl_url_cleanup);
  if (curl_url_set(url.get(), CURLUPART_URL, link.c_str(), CURLU_NON_SUPPORT_SCHEME) != CURLUE_OK) return {};
  DeepLink read{.host = PartOf(url.get(), CURLUPART_HOST), .query = {}};
  const std::string query = PartOf(url.get(), CURLUPART_QUERY);
  std::string_view rest = query;
  rest.remove_prefix(std::min(rest.find_first_not_of('?'), rest.size()));
  while (!rest.empty()) {
    std::string_view value = TakeUntil('&', rest);
    const bool hasValue = value.find('=') != value.npos;
    const std::string name(TakeUntil('=', value));
    const auto plain = hasValue ? std::optional(Unescape(TakeUntil('=', value))) : std::nullopt;
    if (!read.query.emplace(name, plain).second) return {};
  }
  return read;
}

}  // namespace Plotvane
