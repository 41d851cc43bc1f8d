#pragma once

#include <array>
#include <memory>
#include <optional>
#include <string>
#include <vector>

#include "base/Fields.h"
#include "story/DramaData.h"
#include "story/SaveData.h"

namespace Plotvane {

/// What the game's service tells the rest of the application, free of the server's own records: as
/// GameService::UserStatus and so on.
struct GameServiceRecords {
  enum class Currency { None = -1, Ruby, Ticket, Point };

  /// What the next chapter costs, and another round from the second chapter on.
  static constexpr int TicketsPerChapter = 1;

  /// Times are Unix seconds, 0 for none.
  struct UserStatus {
    std::string userId;
    /// The title of the language; none when the server lists no such language.
    std::optional<std::string> language;
    int point = 0, ticket = 0, ruby = 0;
    int freeTicketTime = 0, videoBonusTime = 0;

    int Balance(Currency currency) const {
      return currency == Currency::Ruby     ? ruby
             : currency == Currency::Ticket ? ticket
             : currency == Currency::Point  ? point
                                            : 0;
    }
  };

  /// What the server can set for all players, each under a name of its own there.
  struct GameConstants {
    /// Seconds to wait for another application to open.
    float appOpenTimeout = 1;
    int maxNameSize = 10;
    int downloadLimit = 0;
    int requiredFreeBuffer = 1;
    int requiredFreeSpace = 1;

    static constexpr auto Fields() {
      return Members(Field{"app_open_timeout", &GameConstants::appOpenTimeout},
                     Field{"max_name_size", &GameConstants::maxNameSize},
                     Field{"download_limit", &GameConstants::downloadLimit},
                     Field{"required_free_buffer", &GameConstants::requiredFreeBuffer},
                     Field{"required_free_space", &GameConstants::requiredFreeSpace});
    }
  };

  /// What the player got by logging in, and what else there is to win.
  struct LoginBonus {
    int tickets = 0, rubies = 0;
    /// For a watched video; 0 when there are none to watch.
    int videoBonus = 0;
    /// The name of the mini-game on offer; may be empty.
    std::string minigame;
    int minigameBadge = 0;
    bool minigameAvailable = false;
    int minigameAvailableAt = 0;
  };

  struct LoginResult {
    /// Null when there is nothing to read in the language.
    std::shared_ptr<const Drama::DramaData> drama;
    GameConstants constants;
    LoginBonus bonus;
    UserStatus status;
  };

  struct TicketRefill {
    bool refilled = false;
    UserStatus status;
  };

  struct ChapterEnd {
    int tickets = 0, rubies = 0;
    UserStatus status;
  };

  /// Where the player goes on after a step between chapters.
  struct NewSave {
    SaveData save;
    /// None when the step brings no balances.
    std::optional<UserStatus> status;
  };

  /// What a premium option costs. Owned when `count` is 1 or more.
  struct LocalProduct {
    std::string id;
    int price = 0, ticketPrice = 0;
    int count = 0;
  };

  struct LocalPurchase {
    std::vector<LocalProduct> products;
    UserStatus status;
  };

  struct ShopProduct {
    std::string productId;
    Currency currency = Currency::None;
    int amount = 0, bonus = 0;
    std::string title, desc, price;
    bool featured = false;
  };

  /// `id` holds until the next log-in.
  struct ExchangeOffer {
    std::string id;
    Currency currency = Currency::None;
    int amount = 0;
    Currency costCurrency = Currency::None;
    int cost = 0;
    std::string title, desc;
  };

  /// Absent lists did not come from the server.
  struct ShopLists {
    std::optional<std::vector<ShopProduct>> products;
    std::optional<std::vector<ExchangeOffer>> offers;
  };

  /// Where a banner may be shown.
  enum class BannerPlacement { Launch, Start, Menu, Back, Slot, Other };
  /// As the server calls them.
  static constexpr std::array PlacementNames{"launch", "start", "menu", "back", "slot"};

  struct AdBanner {
    std::string url, image, packageName;
    int weight = 0;
    std::vector<BannerPlacement> placements;
  };

  /// Pages around the game. The "app" ones open in the network's own application.
  struct SocialUrls {
    std::optional<std::string> appListUrl, mainSocialUrl, facebookUrl, facebookAppUrl, instagramUrl,
        instagramAppUrl, twitterUrl, twitterAppUrl, vkUrl, storeUrl;
  };

  struct VideoBonus {
    bool granted = false;
    UserStatus status;
  };

  struct MinigameStartResult {
    int point = 0;
    /// Which one the reels show; none when the player wins nothing.
    std::optional<std::string> symbol;
    /// By how much an advert can multiply the prize, less one.
    int ad = 0;
    std::string adNetwork;
    bool isAvailable = false;
    int availableAt = 0;
  };

  struct MinigameRound {
    MinigameStartResult result;
    UserStatus status;
  };
};

}  // namespace Plotvane
