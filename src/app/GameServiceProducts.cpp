#include <algorithm>
#include <charconv>

#include "app/GameServicePayment.h"
#include "base/Log.h"
#include "story/BinarySerializer.h"

namespace Plotvane {
namespace {

constexpr const char* PaymentsFileName = "payments.dat";
constexpr const char* Paid = "paid";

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
  const Payment payment{.name = "product " + id, .productId = id};
  const auto status = co_await Pay(
      payment, api.RequestLocalPurchase(id, count, product.dramaId, product.episodeId, product.chapterId));
  if (!status) co_return tl::unexpected(status.error());
  co_return LocalPurchase{*GetLocalProducts(), *status};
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

Task<Result<GameService::UserStatus>> GameService::RequestExchange(std::string id) {
  std::size_t position = 0;
  const auto [end, error] = std::from_chars(id.data(), id.data() + id.size(), position);
  const bool isNumber = error == std::errc() && end == id.data() + id.size();
  if (!isNumber || !exchangeItems || position >= exchangeItems->size())
    co_return Fail("Product with id " + id + " not Found");
  const Records::ExchangeItem item = (*exchangeItems)[position];
  const Payment payment{
      .name = "exchange " + id, .currency = Convert(item.ex_asset_group_id), .cost = item.ex_asset_num};
  const int paidWith = static_cast<int>(item.ex_asset_group_id);
  co_return co_await Pay(payment,
                         api.RequestExchange(item.asset_id, item.asset_num, paidWith, item.ex_asset_num));
}

// --- Calls that cost

Task<Result<>> GameService::SettleEarlierPayment() {
  if (!openPayment) co_return Result<>();
  const Result<bool> wasDone = co_await SettlePayment();
  if (!wasDone) co_return tl::unexpected(wasDone.error());
  co_return Result<>();
}

bool GameService::WasDone(const Payment& payment) const {
  if (const ProductEntry* const product = FindProduct(payment.productId))
    return product->count > payment.owned;
  return payment.cost > 0 && status.Balance(payment.currency) <= payment.balance - payment.cost;
}

/// Asks as an episode's beginning does, which costs nothing and brings balances and products. The save that
/// comes along is not looked at: the reader stands further on.
Task<Result<bool>> GameService::SettlePayment() {
  const auto answer = co_await api.LoadGameProgress(dramaId, episodeInPlay, 1, 1);
  if (!answer) co_return tl::unexpected(answer.error());
  const auto balances = ConvertUserStatus(answer->userStatus);
  if (!balances) co_return tl::unexpected(balances.error());
  KeepProducts(answer->purchasedLocalProducts);
  const bool wasDone = openPayment && WasDone(*openPayment);
  ClosePayment(wasDone);
  if (onStatusSettled) onStatusSettled(*balances);
  co_return wasDone;
}

Task<> GameService::TellBalances() {
  const auto balances = co_await GetUserStatus();
  if (balances && onStatusSettled) onStatusSettled(*balances);
}

void GameService::ClosePayment(bool wasDone) {
  const std::optional<Payment> closed = std::exchange(openPayment, {});
  if (!closed || !closed->isForStep) return;
  if (wasDone) paidFor.insert(closed->name);
  KeepPayments();
}

void GameService::SettleAtLogin(const LoginBonus& bonus) {
  // What was bought in the story is told by the list of products, which comes later.
  if (!openPayment || !openPayment->productId.empty()) return;
  if (openPayment->currency == Currency::Ticket) openPayment->balance += bonus.tickets;
  ClosePayment(WasDone(*openPayment));
}

/// Steps by name, with the tickets that the player had before, or the word that they are paid.
void GameService::ReadPayments() {
  const auto bytes = environment.files.Read(PaymentsFileName);
  if (!bytes) return;
  for (const auto& [name, tickets] :
       BinarySerializer(environment.types).Deserialize<Constants>(*bytes).value_or(Constants())) {
    if (tickets == Paid) {
      paidFor.insert(name);
    } else if (const auto balance = ParseNumber(tickets)) {
      openPayment = Payment{
          .name = name, .currency = Currency::Ticket, .cost = 1, .isForStep = true, .balance = *balance};
    }
  }
}

void GameService::KeepPayments() const {
  Constants payments;
  for (const std::string& name : paidFor) payments[name] = Paid;
  if (openPayment && openPayment->isForStep)
    payments[openPayment->name] = std::to_string(openPayment->balance);
  const auto bytes = BinarySerializer(environment.types).Serialize(payments);
  if (!bytes || !environment.files.Write(PaymentsFileName, *bytes))
    Log::Warning("What was paid for can't be kept");
}

}  // namespace Plotvane
