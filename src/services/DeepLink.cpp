#include "services/DeepLink.h"

#include <memory>
#include <string_view>
#include <utility>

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

/// Splits a parameter such as "name=a%20value" into its name and its decoded value. A parameter without "="
/// has no value. A second "=" and everything after it is ignored.
std::pair<std::string, std::optional<std::string>> ParseParameter(std::string_view parameter) {
  const bool hasValue = parameter.find('=') != parameter.npos;
  const std::string name(SplitOff(parameter, '='));
  if (!hasValue) return {name, std::nullopt};
  return {name, DecodePercent(SplitOff(parameter, '='))};
}

/// Parses the query of a URL, such as "referrer=a%20friend&test". Returns nothing if a name occurs twice.
std::optional<DeepLink::Parameters> ParseQuery(std::string_view query) {
  // A link may have several question marks: "game://referrer??a=1".
  while (query.starts_with('?')) query.remove_prefix(1);
  DeepLink::Parameters parameters;
  while (!query.empty()) {
    const bool isNew = parameters.insert(ParseParameter(SplitOff(query, '&'))).second;
    if (!isNew) return std::nullopt;
  }
  return parameters;
}

}  // namespace

/// Splits a link into its host and its query parameters.
std::optional<DeepLink> DeepLink::Parse(const std::string& link) {
  const std::unique_ptr<CURLU, decltype(&curl_url_cleanup)> url(curl_url(), curl_url_cleanup);
  const CURLUcode status = curl_url_set(url.get(), CURLUPART_URL, link.c_str(), CURLU_NON_SUPPORT_SCHEME);
  if (status != CURLUE_OK) return std::nullopt;
  const std::optional<Parameters> query = ParseQuery(GetUrlPart(url.get(), CURLUPART_QUERY));
  if (!query) return std::nullopt;
  return DeepLink{.host = GetUrlPart(url.get(), CURLUPART_HOST), .query = *query};
}

}  // namespace Plotvane
