#pragma once

#include "records/Languages.h"
#include "records/Minigames.h"
#include "records/Shop.h"
#include "records/Stories.h"

namespace Plotvane::Records {

struct LoginCommand {
  static constexpr std::string_view code = "010001";
  OptionalText account_id;
  static constexpr auto Fields = Members(Field{"account_id", &LoginCommand::account_id});
};

struct DramaByPackageCommand {
  static constexpr std::string_view code = "020001";
  OptionalText package_name;
  static constexpr auto Fields = Members(Field{"package_name", &DramaByPackageCommand::package_name});
};

struct AdBannersCommand {
  static constexpr std::string_view code = "010004";
};

/// Requests the settings that the server can change for all players, such as the maximum length of names. The
/// server calls them constants. `version`: the version of the cached settings, or "0" if none are cached.
struct ConstantsCommand {
  static constexpr std::string_view code = "010006";
  OptionalText version;
  static constexpr auto Fields = Members(Field{"version", &ConstantsCommand::version});
};

struct NewsCommand {
  static constexpr std::string_view code = "010005";
  OptionalText package_name;
  static constexpr auto Fields = Members(Field{"package_name", &NewsCommand::package_name});
};

struct DeepLinkBonusCommand {
  static constexpr std::string_view code = "010007";
};

struct DramaCatalogCommand {
  static constexpr std::string_view code = "020004";
};

/// Requests all data that the application needs at startup.
struct LoginRequest {
  std::optional<LoginCommand> loginCommand = LoginCommand{};
  std::optional<DramaByPackageCommand> dramaByPackageCommand = DramaByPackageCommand{};
  std::optional<AdBannersCommand> adBannersCommand = AdBannersCommand{};
  std::optional<ConstantsCommand> constantsCommand = ConstantsCommand{};
  std::optional<UserStatusCommand> userStatusCommand = UserStatusCommand{};
  std::optional<MinigameStatusCommand> minigameStatusCommand = MinigameStatusCommand{};
  std::optional<LanguageListCommand> languageListCommand = LanguageListCommand{};
  std::optional<ShopProductListCommand> shopProductListCommand = ShopProductListCommand{};
  std::optional<ExchangeListCommand> exchangeListCommand = ExchangeListCommand{};
  std::optional<NewsCommand> newsCommand = NewsCommand{};
  std::optional<DeepLinkBonusCommand> deepLinkBonusCommand = DeepLinkBonusCommand{};
  std::optional<AnalyticsCommand> analyticsCommand;
  static constexpr auto PositionalFields = Members(
      &LoginRequest::loginCommand, &LoginRequest::dramaByPackageCommand, &LoginRequest::adBannersCommand,
      &LoginRequest::constantsCommand, &LoginRequest::userStatusCommand, &LoginRequest::minigameStatusCommand,
      &LoginRequest::languageListCommand, &LoginRequest::shopProductListCommand,
      &LoginRequest::exchangeListCommand, &LoginRequest::newsCommand, &LoginRequest::deepLinkBonusCommand,
      &LoginRequest::analyticsCommand);
};

struct Wallet {
  std::int32_t ticket = 0, ruby = 0;
  static constexpr auto Fields = Members(Field{"ticket", &Wallet::ticket}, Field{"ruby", &Wallet::ruby});
};

struct LoginBonus {
  std::optional<Wallet> bonus;
  static constexpr auto Fields = Members(Field{"bonus", &LoginBonus::bonus});
};

struct AdBanner {
  OptionalText url, image, package_name;
  std::int32_t weight = 0;
  List<std::string> at{std::in_place};
  static constexpr auto Fields = Members(Field{"url", &AdBanner::url}, Field{"image", &AdBanner::image},
                                         Field{"package_name", &AdBanner::package_name},
                                         Field{"weight", &AdBanner::weight}, Field{"at", &AdBanner::at});
};

struct AdBannerList {
  List<AdBanner> dramas;
  static constexpr auto Fields = Members(Field{"dramas", &AdBannerList::dramas});
};

struct DramaGroup {
  OptionalText name;
  std::int32_t type = 0;
  List<Pairs<std::int32_t>> banner_list;
  static constexpr auto Fields = Members(Field{"name", &DramaGroup::name}, Field{"type", &DramaGroup::type},
                                         Field{"banner_list", &DramaGroup::banner_list});
};

struct DramaCatalog {
  List<DramaGroup> drama_group;
  List<DramaInfo> dmd_list;
  static constexpr auto Fields =
      Members(Field{"drama_group", &DramaCatalog::drama_group}, Field{"dmd_list", &DramaCatalog::dmd_list});
};

struct NewsMessage {
  OptionalText title, message, action_text, deeplink;
  Dict<OptionalText> referrer;
  static constexpr auto Fields =
      Members(Field{"title", &NewsMessage::title}, Field{"message", &NewsMessage::message},
              Field{"action_text", &NewsMessage::action_text}, Field{"deeplink", &NewsMessage::deeplink},
              Field{"referrer", &NewsMessage::referrer});
};

struct DeepLinkBonus {
  std::int32_t bonus = 0;
  OptionalText deeplink;
  static constexpr auto Fields =
      Members(Field{"bonus", &DeepLinkBonus::bonus}, Field{"deeplink", &DeepLinkBonus::deeplink});
};

struct LoginResponse {
  std::optional<LoginBonus> loginBonus;
  std::optional<AdBannerList> adBannerList;
  std::optional<DramaCatalog> dramaCatalog;
  std::optional<DramaInfo> dramaInfo;
  std::optional<NewsMessage> newsMessage;
  Dict<OptionalText> constants;
  std::optional<MinigameStatus> minigameStatus;
  std::optional<DeepLinkBonus> deepLinkBonus;
  List<LanguageEntry> languageEntries;
  List<ShopProduct> shopProducts;
  List<ExchangeItem> exchangeItems;
  std::optional<UserStatus> userStatus;
  List<std::string> analyticsAnswers;
  static constexpr auto Fields =
      Members(Field{"010001", &LoginResponse::loginBonus}, Field{"010004", &LoginResponse::adBannerList},
              Field{"020004", &LoginResponse::dramaCatalog}, Field{"020001", &LoginResponse::dramaInfo},
              Field{"010005", &LoginResponse::newsMessage}, Field{"010006", &LoginResponse::constants},
              Field{"013003", &LoginResponse::minigameStatus}, Field{"010007", &LoginResponse::deepLinkBonus},
              Field{"070001", &LoginResponse::languageEntries}, Field{"060001", &LoginResponse::shopProducts},
              Field{"060002", &LoginResponse::exchangeItems}, Field{"050001", &LoginResponse::userStatus},
              Field{"011002", &LoginResponse::analyticsAnswers});
};

}  // namespace Plotvane::Records
