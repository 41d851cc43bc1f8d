#pragma once

#include <filesystem>
#include <optional>
#include <string>

#include "base/Fields.h"

namespace Plotvane {

/// The makers' pages around the game. Ship with the program as a file; an empty address stands for none.
struct LinkSettings {
  /// Stories for women and for men have pages of their own.
  struct Audience {
    std::string facebookUrl, facebookPageId;
    std::string instagramUrl, instagramAccount;
    std::string twitterUrl, twitterAccount;

    static constexpr auto Fields() {
      return Members(
          Field{"facebookUrl", &Audience::facebookUrl}, Field{"facebookPageId", &Audience::facebookPageId},
          Field{"instagramUrl", &Audience::instagramUrl},
          Field{"instagramAccount", &Audience::instagramAccount}, Field{"twitterUrl", &Audience::twitterUrl},
          Field{"twitterAccount", &Audience::twitterAccount});
    }
  };

  Audience female, male;
  /// For readers of Russian.
  std::string vkUrl;
  /// The page of an application in the store, up to its name.
  std::string storeUrl;

  static constexpr auto Fields() {
    return Members(Field{"female", &LinkSettings::female}, Field{"male", &LinkSettings::male},
                   Field{"vkUrl", &LinkSettings::vkUrl}, Field{"storeUrl", &LinkSettings::storeUrl});
  }

  /// What the file lacks is empty.
  static LinkSettings Load(const std::filesystem::path& file);
};

/// An address that grows by what it has to tell. The pages read name and value without a sign between them.
class UrlBuilder {
 public:
  explicit UrlBuilder(std::string base) : text(std::move(base)) {}

  /// Nothing without a value.
  UrlBuilder& Add(const std::string& key, const std::optional<std::string>& value);
  const std::string& ToString() const { return text; }

 private:
  std::string text;
};

}  // namespace Plotvane
