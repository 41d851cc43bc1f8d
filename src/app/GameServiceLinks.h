#pragma once

#include <filesystem>
#include <optional>
#include <string>

#include "base/Fields.h"

namespace Plotvane {

/// The publisher's pages about the game, read from a file that ships with the program. An empty string means
/// that the page doesn't exist.
struct LinkSettings {
  /// The social media pages for one audience: stories for women and stories for men have separate pages.
  struct Audience {
    std::string facebookUrl, facebookPageId;
    std::string instagramUrl, instagramAccount;
    std::string twitterUrl, twitterAccount;

    static constexpr auto Fields = Members(
        Field{"facebookUrl", &Audience::facebookUrl}, Field{"facebookPageId", &Audience::facebookPageId},
        Field{"instagramUrl", &Audience::instagramUrl},
        Field{"instagramAccount", &Audience::instagramAccount}, Field{"twitterUrl", &Audience::twitterUrl},
        Field{"twitterAccount", &Audience::twitterAccount});
  };

  Audience female, male;
  /// Shown to players whose language is Russian.
  std::string vkUrl;
  /// URL of the store's application pages, without the query that identifies the application.
  std::string storeUrl;

  static constexpr auto Fields =
      Members(Field{"female", &LinkSettings::female}, Field{"male", &LinkSettings::male},
              Field{"vkUrl", &LinkSettings::vkUrl}, Field{"storeUrl", &LinkSettings::storeUrl});

  /// Logs a warning and returns empty settings if the file can't be read.
  static LinkSettings Load(const std::filesystem::path& file);
};

/// Appends parameters to a URL in the format of the app list page: "&" + name + value, without a "=".
class UrlBuilder {
 public:
  explicit UrlBuilder(std::string base) : text(std::move(base)) {}

  UrlBuilder& Add(const std::string& parameterName, const std::string& value);
  const std::string& ToString() const { return text; }

 private:
  std::string text;
};

}  // namespace Plotvane
