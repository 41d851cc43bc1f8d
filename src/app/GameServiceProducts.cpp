#include <algorithm>

#include "app/GameServiceTemplates.h"
#include "base/Utf.h"

namespace Plotvane {
namespace {

GameService::Currency ConvertCurrency(Records::AssetGroup group) {
  using Currency = GameService::Currency;
  switch (group) {
    case Records::AssetGroup::Ruby:
      return Currency::Ruby;
    case Records::AssetGroup::Ticket:
      return Currency::Ticket;
    case Records::AssetGroup::Point:
      return Currency::Point;
    default:
      return Currency::None;
  }
}

GameService::ShopProduct ConvertProduct(const Records::ShopProduct& product) {
  return {.productId = product.store_product_id.value_or(""),
          .currency = ConvertCurrency(product.asset_group_id),
          .amount = product.amount,
          .bonus = product.bonus,
          .title = product.title.value_or(""),
          .desc = product.desc.value_or(""),
          .price = product.price.value_or(""),
          .featured = product.hot_deal};
}

GameService::ExchangeOffer ConvertOffer(const Records::ExchangeItem& item) {
  return {.currency = ConvertCurrency(item.asset_group_id),
          .amount = item.asset_num,
          .costCurrency = ConvertCurrency(item.ex_asset_group_id),
          .cost = item.ex_asset_num,
          .title = item.title.value_or(""),
          .desc = item.desc.value_or("")};
}

}  // namespace

// --- Products in the story

// Stores the prices and purchase counts of premium options, which the player can only choose after paying
// rubies. The server calls them "local products". `serverEpisodeId`: their episode, or `AllEpisodes`.
void GameService::UpdatePremiumOptions(const Records::List<Records::PurchasedLocalProduct>& products,
                                       int serverEpisodeId) {
  // Keep the old list if there is no new one: premium options that aren't in the list would be free.
  if (!products) return;
  if (!premiumOptions) premiumOptions.emplace();
  std::erase_if(*premiumOptions, [serverEpisodeId](const PremiumOption& entry) {
    return serverEpisodeId == AllEpisodes || entry.serverEpisodeId == serverEpisodeId;
  });
  for (const Records::PurchasedLocalProduct& product : Records::NonNullElements(products)) {
    PremiumOption& entry = premiumOptions->emplace_back();
    entry.id = product.product_key.value_or("");
    entry.price = product.ruby_price;
    entry.ticketPrice = product.ticket_price;
    entry.count = product.purchased_num;
    entry.dramaId = product.drama_id;
    entry.serverEpisodeId = product.episode_id;
    entry.chapterId = product.chapter_id;
  }
}

std::optional<GameService::PremiumOption> GameService::FindPremiumOption(const std::string& productId) const {
  if (!premiumOptions) return {};
  const auto found = std::ranges::find(*premiumOptions, productId, &PremiumOption::id);
  return found == premiumOptions->end() ? std::nullopt : std::optional(*found);
}

Result<std::vector<GameService::LocalProduct>> GameService::GetLocalProducts() const {
  if (!premiumOptions) return Fail("Unable to get local products");
  return std::vector<LocalProduct>(premiumOptions->begin(), premiumOptions->end());
}

// Buys a premium option, which the player can only choose after paying rubies. The server calls premium
// options "local products". Returns all premium options and the player's new balances.
Task<Result<GameService::PremiumOptionPurchase>> GameService::RequestLocalPurchase(
    std::string premiumOptionId, int count) {
  const std::optional<PremiumOption> option = FindPremiumOption(premiumOptionId);
  if (!option) co_return Fail("Local product not found");
  const Payments::RequestSender sendPurchaseRequest = [&] {
    return SendRequestAndUpdateAccount(api.RequestLocalPurchase(premiumOptionId, count, option->dramaId,
                                                                option->serverEpisodeId, option->chapterId),
                                       option->serverEpisodeId);
  };
  const Payments::Payment payment{.id = "product " + premiumOptionId, .productId = premiumOptionId};
  const Result<> paid = co_await payments.ChargePlayer(payment, sendPurchaseRequest);
  if (!paid) co_return tl::unexpected(paid.error());
  co_return PremiumOptionPurchase{*GetLocalProducts(), status};
}

// --- The shop

// Returns the products that the shop sells for money, and its offers to exchange currencies.
GameService::ShopCatalog GameService::GetShopProducts() const {
  ShopCatalog lists;
  if (shopProducts) {
    lists.products.emplace();
    for (const Records::ShopProduct& product : *shopProducts)
      lists.products->push_back(ConvertProduct(product));
  }
  if (exchangeItems) {
    lists.offers.emplace();
    for (const Records::ExchangeItem& item : *exchangeItems) {
      lists.offers->push_back(ConvertOffer(item));
      // The offer's id is its index in the list: see `FindExchangeItem`.
      lists.offers->back().id = std::to_string(lists.offers->size() - 1);
    }
  }
  return lists;
}

Task<Result<>> GameService::DownloadShopProducts() {
  const auto response = co_await api.GetShopProducts();
  if (!response) co_return tl::unexpected(response.error());
  if (response->shopProducts) shopProducts = Records::NonNullElements(response->shopProducts);
  if (response->exchangeItems) exchangeItems = Records::NonNullElements(response->exchangeItems);
  co_return Result<>();
}

// Exchanges one currency for another, such as points for tickets. Returns the new balances.
Task<Result<GameService::UserStatus>> GameService::RequestExchange(std::string offerId) {
  const std::optional<Records::ExchangeItem> item = FindExchangeItem(offerId);
  if (!item) co_return Fail("Product with id " + offerId + " not Found");
  const Payments::RequestSender sendExchangeRequest = [&] {
    const int costCurrencyId = static_cast<int>(item->ex_asset_group_id);
    return SendRequestAndUpdateAccount(
        api.RequestExchange(item->asset_id, item->asset_num, costCurrencyId, item->ex_asset_num));
  };
  const Payments::Payment payment{.id = "exchange " + offerId,
                                  .currency = ConvertCurrency(item->ex_asset_group_id),
                                  .cost = item->ex_asset_num};
  const Result<> paid = co_await payments.ChargePlayer(payment, sendExchangeRequest);
  if (!paid) co_return tl::unexpected(paid.error());
  co_return status;
}

// An offer's id is its index in the list.
std::optional<Records::ExchangeItem> GameService::FindExchangeItem(const std::string& offerId) const {
  if (!exchangeItems) return {};
  const int index = ToInt(offerId).value_or(-1);
  const bool isValid = index >= 0 && index < std::ssize(*exchangeItems);
  return isValid ? std::optional((*exchangeItems)[index]) : std::nullopt;
}

Task<Result<>> GameService::ResolvePendingPayment() {
  return payments.ResolvePendingPayment();
}

// --- Payments::Account

int GameService::PurchaseCount(const std::string& productId) const {
  const std::optional<PremiumOption> option = FindPremiumOption(productId);
  return option ? option->count : 0;
}

// Fetches the player's current balances and purchases.
Task<Result<>> GameService::RefreshAccount() {
  // This request costs no tickets, and its response contains both the balances and the purchases. Ignore the
  // saves in the response: the player may have continued since the last upload.
  const auto response = co_await RequestProgress(currentServerEpisodeId);
  if (!response) co_return tl::unexpected(response.error());
  const Result<> updated = UpdateUserStatus(response->userStatus);
  if (!updated) co_return tl::unexpected(updated.error());
  UpdatePremiumOptions(response->purchasedLocalProducts);
  co_return Result<>();
}

}  // namespace Plotvane
