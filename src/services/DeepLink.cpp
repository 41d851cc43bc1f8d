#include "services/DeepLink.h"

#include <memory>
#include <string_view>

#include <curl/curl.h>

namespace Plotvane {
namespace {

using CurlText = std::unique_ptr<char, decltype(&curl_free)>;

/// Returns an empty text if the URL doesn't have this part.
std::string GetUrlPart(CURLU* url, CURLUPart part) {
  char* text = nullptr;
  const bool exists = curl_url_get(url, part, &text, 0) == CURLUE_OK;
  const CurlText owner(text, curl_free);
  return exists ? text : "";
}

/// Decodes percent-encoded characters.
std::string DecodePercent(std::string_view text) {
  int length = 0;
  const CurlText decoded(curl_easy_unescape(nullptr, text.data(), static_cast<int>(text.size()), &length),
                         curl_free);
  return decoded ? std::string(decoded.get(), static_cast<std::size_t>(length)) : "";
}

/// Removes everything up to the first separator from `text`, or the whole text if there is no separator.
/// Returns the removed part without the separator.
std::string_view SplitOff(std::string_view& text, char separator) {
  const std::size_t end = text.find(separator);
  const std::string_view part = text.substr(0, end);
  text.remove_prefix(end == text.npos ? text.size() : end + 1);
  return part;
}

}  // namespace

/// Splits a link into its host and its query parameters.
std::optional<DeepLink> DeepLink::Read(const std::string& link) {
  const std::unique_ptr<CURLU, decltype(&curl_url_cleanup)> url(curl_url(), curl_url_cleanup);
  if (curl_url_set(url.get(), CURLUPART_URL, link.c_str(), CURLU_NON_SUPPORT_SCHEME) != CURLUE_OK) return {};
  DeepLink deepLink{.host = GetUrlPart(url.get(), CURLUPART_HOST), .query = {}};

  const std::string query = GetUrlPart(url.get(), CURLUPART_QUERY);
  std::string_view unparsed = query;
  // A link may have several question marks: "game://referrer??a=1".
  unparsed.remove_prefix(std::min(unparsed.find_first_not_of('?'), unparsed.size()));
  while (!unparsed.empty()) {
    std::string_view parameter = SplitOff(unparsed, '&');
    const bool hasValue = parameter.find('=') != parameter.npos;
    const std::string name(SplitOff(parameter, '='));
    std::optional<std::string> value;
    // The value ends at a second "=".
    if (hasValue) value = DecodePercent(SplitOff(parameter, '='));
    const bool isNew = deepLink.query.emplace(name, value).second;
    if (!isNew) return {};
  }
  return deepLink;
}

}  // namespace Plotvane
