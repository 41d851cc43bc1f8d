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

/// The types that GameService passes to the rest of the application. They don't depend on the server's
/// records.
struct GameServiceRecords {
  enum class Currency { None = -1, Ruby, Ticket, Point };

  /// The price for starting the next chapter, or for restarting a chapter that isn't the first of its
  /// episode.
  static constexpr int TicketsPerChapter = 1;

  struct UserStatus {
    std::string userId;
    /// The language's name, such as "Русский". No value if the server's list of languages lacks it.
    std::optional<std::string> language;
    int point = 0, ticket = 0, ruby = 0;
    /// When the next free ticket and the next video bonus are available, in Unix seconds. 0 for none.
    int freeTicketTime = 0, videoBonusTime = 0;

    int Balance(Currency currency) const {
      switch (currency) {
        case Currency::Ruby:
          return ruby;
        case Currency::Ticket:
          return ticket;
        case Currency::Point:
          return point;
        case Currency::None:
          break;
      }
      return 0;
    }
  };

  /// Settings that the server can change for all players.
  struct GameConstants {
    /// How long to wait for another application to open, in seconds.
    float appOpenTimeout = 1;
    int maxNameSize = 10;
    int downloadLimit = 0;
    int requiredFreeBuffer = 1;
    int requiredFreeSpace = 1;

    static constexpr auto Fields = Members(Field{"app_open_timeout", &GameConstants::appOpenTimeout},
                                           Field{"max_name_size", &GameConstants::maxNameSize},
                                           Field{"download_limit", &GameConstants::downloadLimit},
                                           Field{"required_free_buffer", &GameConstants::requiredFreeBuffer},
                                           Field{"required_free_space", &GameConstants::requiredFreeSpace});
  };

  /// The rewards that the player has received for logging in, and those that can be earned by watching a
  /// video or playing the mini-game.
  struct LoginBonus {
    int tickets = 0, rubies = 0;
    /// Points for watching a video. 0 if no video is available.
    int videoBonus = 0;
    /// The name of the available mini-game. Empty if there is none.
    std::string minigame;
    int minigameBadge = 0;
    bool minigameAvailable = false;
    int minigameAvailableAt = 0;
  };

  struct LoginResult {
    /// Null if there is no playable story in the selected language.
    std::shared_ptr<const Drama::DramaData> story;
    GameConstants constants;
    LoginBonus bonus;
    UserStatus status;
  };

  struct TicketRefill {
    bool refilled = false;
    UserStatus status;
  };

  /// The reward for finishing a chapter.
  struct ChapterBonus {
    int tickets = 0, rubies = 0;
    UserStatus status;
  };

  /// The result of starting, restarting or jumping to a chapter.
  struct NewSave {
    SaveData save;
    /// No value if the response contained no balances.
    std::optional<UserStatus> status;
  };

  /// A premium option in the story. The server calls it a local product.
  struct LocalProduct {
    std::string id;
    /// The price in rubies, and the additional price in tickets.
    int price = 0, ticketPrice = 0;
    /// Number of purchases. The player owns the option if this is at least 1.
    int count = 0;
  };

  struct PremiumOptionPurchase {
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

  struct ExchangeOffer {
    /// Identifies the offer until the next log-in.
    std::string id;
    Currency currency = Currency::None;
    int amount = 0;
    Currency costCurrency = Currency::None;
    int cost = 0;
    std::string title, desc;
  };

  /// What the shop offers. A list has no value if the server hasn't sent it.
  struct ShopCatalog {
    std::optional<std::vector<ShopProduct>> products;
    std::optional<std::vector<ExchangeOffer>> offers;
  };

  /// The occasions on which a banner may be shown.
  enum class BannerPlacement { Launch, Start, Menu, Back, Slot, Other };
  /// The server's names of all placements but `Other`, in the order of the enumeration.
  static constexpr std::array PlacementNames{"launch", "start", "menu", "back", "slot"};

  struct AdBanner {
    std::string url, image, packageName;
    int weight = 0;
    std::vector<BannerPlacement> placements;
  };

  /// Links to pages about the game. The "App" ones open in the social network's own application.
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
    /// The symbol that all reels show. No value if the player wins nothing.
    std::optional<std::string> symbol;
    /// If the player watches a video ad, the prize is multiplied by `ad + 1`.
    int ad = 0;
    std::string adNetwork;
    /// Whether the next round can start now. Otherwise, it can start at `availableAt`, in Unix seconds.
    bool isAvailable = false;
    int availableAt = 0;
  };

  struct MinigameRound {
    MinigameStartResult result;
    UserStatus status;
  };
};

}  // namespace Plotvane
