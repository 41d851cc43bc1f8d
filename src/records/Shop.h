#pragma once

#include "records/UserStatus.h"

namespace Plotvane::Records {

/// The currencies in which the player has a balance. The server may send other values, which don't stand for
/// a currency.
enum class AssetGroup : std::int32_t { Other = 1, Ruby = 2, Ticket = 3, Point = 4 };

// --- Products that cost real money, and offers to exchange one currency for another

struct ShopProductListCommand {
  static constexpr std::string_view code = "060001";
};

struct ExchangeListCommand {
  static constexpr std::string_view code = "060002";
};

struct ShopProductsRequest {
  std::optional<ShopProductListCommand> shopProductListCommand = ShopProductListCommand{};
  std::optional<ExchangeListCommand> exchangeListCommand = ExchangeListCommand{};
  static constexpr auto PositionalFields =
      Members(&ShopProductsRequest::shopProductListCommand, &ShopProductsRequest::exchangeListCommand);
};

/// The player receives `amount` plus `bonus` units of the currency.
struct ShopProduct {
  std::int32_t shop_product_id = 0;
  AssetGroup asset_group_id{};
  OptionalText title, desc, store_product_id, price;
  std::int32_t amount = 0, bonus = 0;
  bool hot_deal = false;
  static constexpr auto PositionalFields =
      Members(&ShopProduct::shop_product_id, &ShopProduct::asset_group_id, &ShopProduct::title,
              &ShopProduct::desc, &ShopProduct::store_product_id, &ShopProduct::price, &ShopProduct::amount,
              &ShopProduct::bonus, &ShopProduct::hot_deal);
};

/// An offer to exchange currencies: the player pays `ex_asset_num` units of `ex_asset_group_id`, and receives
/// `asset_num` units of `asset_group_id`.
struct ExchangeItem {
  std::int32_t asset_id = 0;
  AssetGroup asset_group_id{};
  std::int32_t asset_num = 0;
  AssetGroup ex_asset_group_id{};
  std::int32_t ex_asset_num = 0;
  OptionalText title, desc;
  static constexpr auto Fields = Members(
      Field{"asset_id", &ExchangeItem::asset_id}, Field{"asset_group_id", &ExchangeItem::asset_group_id},
      Field{"asset_num", &ExchangeItem::asset_num},
      Field{"ex_asset_group_id", &ExchangeItem::ex_asset_group_id},
      Field{"ex_asset_num", &ExchangeItem::ex_asset_num}, Field{"title", &ExchangeItem::title},
      Field{"desc", &ExchangeItem::desc});
};

struct ShopProductsResponse {
  List<ShopProduct> shopProducts;
  List<ExchangeItem> exchangeItems;
  static constexpr auto Fields = Members(Field{"060001", &ShopProductsResponse::shopProducts},
                                         Field{"060002", &ShopProductsResponse::exchangeItems});
};

struct ExchangeCommand {
  static constexpr std::string_view code = "060004";
  OptionalText asset_id, asset_num, exchange_asset_group_id, exchange_asset_num;
  static constexpr auto Fields =
      Members(Field{"asset_id", &ExchangeCommand::asset_id}, Field{"asset_num", &ExchangeCommand::asset_num},
              Field{"exchange_asset_group_id", &ExchangeCommand::exchange_asset_group_id},
              Field{"exchange_asset_num", &ExchangeCommand::exchange_asset_num});
};

struct ExchangeRequest {
  std::optional<ExchangeCommand> exchangeCommand = ExchangeCommand{};
  std::optional<UserStatusCommand> userStatusCommand = UserStatusCommand{};
  static constexpr auto PositionalFields =
      Members(&ExchangeRequest::exchangeCommand, &ExchangeRequest::userStatusCommand);
};

using ExchangeResponse = UserStatusResponse;

// --- Products of a story, which cost rubies or tickets

/// Requests the products of an episode, or of the whole story if the episode is "0". The response also
/// contains how often the player has bought each of them.
struct LocalProductsCommand {
  static constexpr std::string_view code = "080001";
  OptionalText drama_id, episode_id;
  static constexpr auto Fields = Members(Field{"drama_id", &LocalProductsCommand::drama_id},
                                         Field{"episode_id", &LocalProductsCommand::episode_id});
};

struct LocalPurchaseCommand {
  static constexpr std::string_view code = "080002";
  OptionalText product_key, drama_id, episode_id, chapter_id, product_num;
  static constexpr auto Fields = Members(Field{"product_key", &LocalPurchaseCommand::product_key},
                                         Field{"drama_id", &LocalPurchaseCommand::drama_id},
                                         Field{"episode_id", &LocalPurchaseCommand::episode_id},
                                         Field{"chapter_id", &LocalPurchaseCommand::chapter_id},
                                         Field{"product_num", &LocalPurchaseCommand::product_num});
};

struct LocalPurchaseRequest {
  std::optional<LocalPurchaseCommand> localPurchaseCommand = LocalPurchaseCommand{};
  std::optional<LocalProductsCommand> localProductsCommand = LocalProductsCommand{};
  std::optional<UserStatusCommand> userStatusCommand = UserStatusCommand{};
  static constexpr auto PositionalFields =
      Members(&LocalPurchaseRequest::localPurchaseCommand, &LocalPurchaseRequest::localProductsCommand,
              &LocalPurchaseRequest::userStatusCommand);
};

/// A product that can be bought in a story. The player owns it if `purchased_num` is at least 1.
struct PurchasedLocalProduct {
  std::int32_t product_id = 0;
  OptionalText product_key;
  std::int32_t extra_value = 0, drama_id = 0, episode_id = 0, chapter_id = 0, ruby_price = 0,
               ticket_price = 0, purchased_num = 0;
  static constexpr auto PositionalFields =
      Members(&PurchasedLocalProduct::product_id, &PurchasedLocalProduct::product_key,
              &PurchasedLocalProduct::extra_value, &PurchasedLocalProduct::drama_id,
              &PurchasedLocalProduct::episode_id, &PurchasedLocalProduct::chapter_id,
              &PurchasedLocalProduct::ruby_price, &PurchasedLocalProduct::ticket_price,
              &PurchasedLocalProduct::purchased_num);
};

struct LocalPurchaseResponse {
  std::optional<UserStatus> userStatus;
  List<PurchasedLocalProduct> purchasedLocalProducts;
  static constexpr auto Fields = Members(Field{"050001", &LocalPurchaseResponse::userStatus},
                                         Field{"080001", &LocalPurchaseResponse::purchasedLocalProducts});
};

// --- Free tickets, and the reward for watching an ad

/// Claims the free tickets that the player regularly receives.
struct Command050011 {
  static constexpr std::string_view code = "050011";
};

struct Request050011 {
  std::optional<Command050011> command050011 = Command050011{};
  std::optional<UserStatusCommand> userStatusCommand = UserStatusCommand{};
  static constexpr auto PositionalFields =
      Members(&Request050011::command050011, &Request050011::userStatusCommand);
};

struct Response050011 {
  bool refill = false;
  std::optional<UserStatus> userStatus;
  static constexpr auto Fields =
      Members(Field{"050011", &Response050011::refill}, Field{"050001", &Response050011::userStatus});
};

using TicketRefillResponse = Response050011;

/// Claims the reward for watching an ad.
struct VideoBonusCommand {
  static constexpr std::string_view code = "050018";
};

struct VideoBonusRequest {
  std::optional<VideoBonusCommand> videoBonusCommand = VideoBonusCommand{};
  std::optional<UserStatusCommand> userStatusCommand = UserStatusCommand{};
  static constexpr auto PositionalFields =
      Members(&VideoBonusRequest::videoBonusCommand, &VideoBonusRequest::userStatusCommand);
};

struct VideoBonusResponse {
  bool hasBonus = false;
  std::optional<UserStatus> userStatus;
  static constexpr auto Fields = Members(Field{"050018", &VideoBonusResponse::hasBonus},
                                         Field{"050001", &VideoBonusResponse::userStatus});
};

// --- A request whose purpose isn't documented. It contains an asset and an amount, and the response contains
// the balances.

struct AssetAmountCommand {
  static constexpr std::string_view code = "012003";
  OptionalText asset_id, asset_num;
  static constexpr auto Fields = Members(Field{"asset_id", &AssetAmountCommand::asset_id},
                                         Field{"asset_num", &AssetAmountCommand::asset_num});
};

struct AssetAmountRequest {
  std::optional<AssetAmountCommand> assetAmountCommand = AssetAmountCommand{};
  std::optional<UserStatusCommand> userStatusCommand = UserStatusCommand{};
  static constexpr auto PositionalFields =
      Members(&AssetAmountRequest::assetAmountCommand, &AssetAmountRequest::userStatusCommand);
};

using AssetAmountResponse = UserStatusResponse;

}  // namespace Plotvane::Records
