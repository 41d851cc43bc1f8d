#include <algorithm>
#include <array>

#include "CommandContext.h"

namespace Plotvane::Demo {

using namespace Records;

namespace {

/// Number of tickets after a refill.
constexpr std::int32_t FullTickets = 5;

void SendStatus(CommandContext& context) {
  context.Respond(context.account.status);
}

/// Refills the tickets if it is time. Responds whether it was.
void RefillTickets(CommandContext& context) {
  UserStatus& status = context.account.status;
  const bool isDue =
      status.free_ticket_time_stamp != 0 && CommandContext::Now() >= status.free_ticket_time_stamp;
  if (isDue) {
    status.ticket = std::max(status.ticket, FullTickets);
    status.free_ticket_time_stamp = 0;
  }
  context.Respond(isDue);
}

/// Gives the points for a watched video ad, unless the last one was too recent. Responds whether it did.
void RewardVideo(CommandContext& context) {
  UserStatus& status = context.account.status;
  const bool isDue = CommandContext::Now() >= status.video_bonus_time_stamp;
  if (isDue) {
    status.point += context.ReadCatalog<DeepLinkBonus>("010007").bonus;
    status.video_bonus_time_stamp = CommandContext::Now() + CommandContext::VideoCooldownSeconds;
  }
  context.Respond(isDue);
}

/// Exchanges one currency for another, by an offer of the catalog.
void Exchange(CommandContext& context) {
  const auto command = context.Read<ExchangeCommand>();
  const std::int32_t assetId = CommandContext::ParseNumber(command.asset_id);
  const std::int32_t price = CommandContext::ParseNumber(command.exchange_asset_num);
  for (const ExchangeItem& offer : context.ReadCatalog<std::vector<ExchangeItem>>("060002")) {
    if (offer.asset_id != assetId || offer.ex_asset_num != price) continue;
    context.Pay(offer.ex_asset_group_id, offer.ex_asset_num);
    context.Balance(offer.asset_group_id) += offer.asset_num;
    return;
  }
  throw CommandRefused();
}

// --- Premium options

/// Lists the premium options of an episode, or of the whole story if the episode is "0".
void ListProducts(CommandContext& context) {
  const auto command = context.Read<LocalProductsCommand>();
  auto products = context.PremiumOptions();
  std::erase_if(products, [&](const PurchasedLocalProduct& product) {
    return product.drama_id != CommandContext::ParseNumber(command.drama_id) ||
           (command.episode_id != "0" &&
            product.episode_id != CommandContext::ParseNumber(command.episode_id));
  });
  for (PurchasedLocalProduct& product : products) {
    product.purchased_num = static_cast<std::int32_t>(
        std::ranges::count(context.account.products, product.product_key.value_or("")));
  }
  context.Respond(products);
}

/// Costs nothing if the player already owns the option.
void BuyProduct(CommandContext& context) {
  const auto command = context.Read<LocalPurchaseCommand>();
  const std::int32_t count = CommandContext::ParseNumber(command.product_num);
  if (count < 1 || count > 100) throw CommandRefused();
  for (const PurchasedLocalProduct& product : context.PremiumOptions()) {
    if (product.product_key != command.product_key) continue;
    if (std::ranges::count(context.account.products, *product.product_key) > 0) return;
    context.Pay(AssetGroup::Ruby, product.ruby_price * count);
    context.Pay(AssetGroup::Ticket, product.ticket_price * count);
    context.account.products.insert(context.account.products.end(), count, *product.product_key);
    return;
  }
  throw CommandRefused();
}

// --- The mini-game

void SendMinigameStatus(CommandContext& context) {
  auto game = context.ReadCatalog<MinigameStatus>("013003");
  game.is_available = CommandContext::Now() >= context.account.nextRoundAt;
  game.available_at = game.is_available ? 0 : context.account.nextRoundAt;
  context.Respond(game);
}

/// Plays a round. Prizes come in a fixed order, so that testers see all of them. Odd prizes can be multiplied
/// by watching an ad. After every fourth round the game is unavailable for a while.
void PlayMinigame(CommandContext& context) {
  constexpr std::array<std::int32_t, 8> prizeOrder{1, 0, 3, 2, 0, 5, 4, 0};
  constexpr std::array<std::int32_t, 6> pointsByPrize{0, 10, 20, 30, 50, 100};
  constexpr std::int32_t jackpot = 5;
  Account& account = context.account;
  if (CommandContext::Now() < account.nextRoundAt) throw CommandRefused();
  const std::int32_t round = account.rounds++;
  const std::int32_t prize = prizeOrder[static_cast<std::size_t>(round) % prizeOrder.size()];
  MinigameResult result{.prize = prize, .is_available = true};
  result.point = pointsByPrize[static_cast<std::size_t>(prize)];
  // Watching an ad then adds the points again, `ad` times.
  const bool hasAd = prize % 2 == 1;
  if (hasAd) result.ad = prize == jackpot ? 2 : 1;
  if (round % 4 == 3) {
    account.nextRoundAt = CommandContext::Now() + CommandContext::MinigameCooldownSeconds;
    result.is_available = false;
    result.available_at = account.nextRoundAt;
  }
  account.status.point += result.point;
  account.videoPrize = result.point * result.ad;
  context.Respond(result);
}

/// Gives the points for watching an ad after a round.
void RewardMinigame(CommandContext& context) {
  const std::int32_t prize = std::exchange(context.account.videoPrize, 0);
  context.account.status.point += prize;
  context.Respond(MinigamePoints{prize});
}

}  // namespace

const Commands MoneyCommands{
    {"013001", PlayMinigame}, {"013002", RewardMinigame}, {"013003", SendMinigameStatus},
    {"050001", SendStatus},   {"050011", RefillTickets},  {"050018", RewardVideo},
    {"060004", Exchange},     {"080001", ListProducts},   {"080002", BuyProduct},
};

}  // namespace Plotvane::Demo
