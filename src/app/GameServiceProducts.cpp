#include <algorithm>

#include "app/GameServiceCalls.h"
#include "base/Utf.h"

namespace Plotvane {
namespace {

GameService::Currency Convert(Records::AssetGroup group) {
  using Currency = GameService::Currency;
  return group == Records::AssetGroup::Ruby     ? Currency::Ruby
         : group == Records::AssetGroup::Ticket ? Currency::Ticket
         : group == Records::AssetGroup::Point  ? Currency::Point
                                                : Currency::None;
}

}  // namespace

// --- Products in the story

/// An absent list leaves the old one: without any, options would be free.
void GameService::KeepProducts(const Records::List<Records::PurchasedLocalProduct>& products, int episodeId) {
  if (!products) return;
  if (!localProducts) localProducts.emplace();
  std::erase_if(*localProducts, [episodeId](const ProductEntry& entry) {
    return episodeId == 0 || entry.episodeId == episodeId;
  });
  for (const Records::PurchasedLocalProduct& product : Records::Present(products)) {
    ProductEntry& entry = localProducts->emplace_back();
    entry.id = product.product_key.value_or("");
    entry.price = product.ruby_price;
    entry.ticketPrice = product.ticket_price;
    entry.count = product.purchased_num;
    entry.dramaId = product.drama_id;
    entry.episodeId = product.episode_id;
    entry.chapterId = product.chapter_id;
  }
}

const GameService::ProductEntry* GameService::FindProduct(const std::string& id) const {
  if (!localProducts) return nullptr;
  const auto found = std::ranges::find(*localProducts, id, &ProductEntry::id);
  return found == localProducts->end() ? nullptr : &*found;
}

Result<std::vector<GameService::LocalProduct>> GameService::GetLocalProducts() const {
  if (!localProducts) return Fail("Unable to get local products");
  return std::vector<LocalProduct>(localProducts->begin(), localProducts->end());
}

Task<Result<GameService::LocalPurchase>> GameService::RequestLocalPurchase(std::string id, int count) {
  const ProductEntry* const found = FindProduct(id);
  if (!found) co_return Fail("Local product not found");
  const ProductEntry product = *found;
  const Payments::Payment payment{.name = "product " + id, .productId = id};
  const Result<> paid = co_await payments.Pay(
      payment,
      Take(api.RequestLocalPurchase(id, count, product.dramaId, product.episodeId, product.chapterId),
           nullptr, product.episodeId));
  if (!paid) co_return tl::unexpected(paid.error());
  co_return LocalPurchase{*GetLocalProducts(), status};
}

// --- The shop

GameService::ShopLists GameService::GetShopProducts() const {
  ShopLists lists;
  if (shopProducts) lists.products.emplace();
  for (const Records::ShopProduct& product : shopProducts.value_or(std::vector<Records::ShopProduct>())) {
    lists.products->push_back({.productId = product.store_product_id.value_or(""),
                               .currency = Convert(product.asset_group_id),
                               .amount = product.amount,
                               .bonus = product.bonus,
                               .title = product.title.value_or(""),
                               .desc = product.desc.value_or(""),
                               .price = product.price.value_or(""),
                               .featured = product.hot_deal});
  }
  if (exchangeItems) lists.offers.emplace();
  for (const Records::ExchangeItem& item : exchangeItems.value_or(std::vector<Records::ExchangeItem>())) {
    lists.offers->push_back({.id = std::to_string(lists.offers->size()),
                             .currency = Convert(item.asset_group_id),
                             .amount = item.asset_num,
                             .costCurrency = Convert(item.ex_asset_group_id),
                             .cost = item.ex_asset_num,
                             .title = item.title.value_or(""),
                             .desc = item.desc.value_or("")});
  }
  return lists;
}

Task<Result<>> GameService::DownloadShopLists() {
  const auto answer = co_await api.GetShopProducts();
  if (!answer) co_return tl::unexpected(answer.error());
  if (answer->shopProducts) shopProducts = Records::Present(answer->shopProducts);
  if (answer->exchangeItems) exchangeItems = Records::Present(answer->exchangeItems);
  co_return Result<>();
}

Task<Result<GameService::UserStatus>> GameService::RequestExchange(std::string id) {
  const auto position = static_cast<std::size_t>(ToInt(id).value_or(-1));
  if (!exchangeItems || position >= exchangeItems->size())
    co_return Fail("Product with id " + id + " not Found");
  const Records::ExchangeItem item = (*exchangeItems)[position];
  const Payments::Payment payment{
      .name = "exchange " + id, .currency = Convert(item.ex_asset_group_id), .cost = item.ex_asset_num};
  const int paidWith = static_cast<int>(item.ex_asset_group_id);
  const Result<> paid = co_await payments.Pay(
      payment, Take(api.RequestExchange(item.asset_id, item.asset_num, paidWith, item.ex_asset_num)));
  if (!paid) co_return tl::unexpected(paid.error());
  co_return status;
}

// --- What the payments ask

Task<Result<>> GameService::SettleEarlierPayment() {
  return payments.Settle();
}

int GameService::CountOf(const std::string& productId) const {
  const ProductEntry* const product = FindProduct(productId);
  return product ? product->count : 0;
}

/// As an episode's beginning does, which brings balances and products. The save that comes along is not
/// looked at: the reader stands further on.
Task<Result<>> GameService::Ask() {
  const auto answer = co_await AskProgress(episodeInPlay);
  if (!answer) co_return tl::unexpected(answer.error());
  const auto balances = ConvertUserStatus(answer->userStatus);
  if (!balances) co_return tl::unexpected(balances.error());
  KeepProducts(answer->purchasedLocalProducts);
  co_return Result<>();
}

}  // namespace Plotvane
