#include <algorithm>
#include <array>

#include "CommandContext.h"

namespace Plotvane::Demo {

using namespace Records;

namespace {

constexpr std::int32_t FullTickets = 5;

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

void RewardVideo(CommandContext& context) {
  UserStatus& status = context.account.status;
  const bool isDue = CommandContext::Now() >= status.video_bonus_time_stamp;
  if (isDue) {
    status.point += context.ReadCatalog<DeepLinkBonus>("010007").bonus;
    status.video_bonus_time_stamp = CommandContext::Now() + CommandContext::VideoCooldownSeconds;
  }
  context.Respond(isDue);
}

void Exchange(CommandContext& context) {
  const auto command = context.Read<ExchangeCommand>();
  for (const ExchangeItem& offer : context.ReadCatalog<std::vector<ExchangeItem>>("060002")) {
    if (offer.asset_id != CommandContext::ParseNumber(command.asset_id) ||
        offer.ex_asset_num != CommandContext::ParseNumber(command.exchange_asset_num))
      continue;
    context.Pay(offer.ex_asset_group_id, offer.ex_asset_num);
    context.Balance(offer.asset_group_id) += offer.asset_num;
    return;
  }
  throw Refused();
}

// --- Options of the story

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

/// What the player owns is not sold again: the answer shows that it is there.
void BuyProduct(CommandContext& context) {
  const auto command = context.Read<LocalPurchaseCommand>();
  const std::int32_t count = CommandContext::ParseNumber(command.product_num);
  if (count < 1 || count > 100) throw Refused();
  for (const PurchasedLocalProduct& product : context.PremiumOptions()) {
    if (product.product_key != command.product_key) continue;
    if (std::ranges::count(context.account.products, *product.product_key) > 0) return;
    context.Pay(AssetGroup::Ruby, product.ruby_price * count);
    context.Pay(AssetGroup::Ticket, product.ticket_price * count);
    context.account.products.insert(context.account.products.end(), count, *product.product_key);
    return;
  }
  throw Refused();
}

// --- The mini-game

void DescribeMinigame(CommandContext& context) {
  auto game = context.ReadCatalog<MinigameStatus>("013003");
  game.is_available = CommandContext::Now() >= context.account.nextRoundAt;
  game.available_at = game.is_available ? 0 : context.account.nextRoundAt;
  context.Respond(game);
}

/// The prizes come in a fixed order, so that each can be seen. Every second win can be multiplied by an
/// advert, and every fourth round is followed by a rest.
void PlayMinigame(CommandContext& context) {
  constexpr std::array<std::int32_t, 8> prizes{1, 0, 3, 2, 0, 5, 4, 0};
  constexpr std::array<std::int32_t, 6> points{0, 10, 20, 30, 50, 100};
  Account& account = context.account;
  if (CommandContext::Now() < account.nextRoundAt) throw Refused();
  const std::int32_t round = account.rounds++;
  MinigameResult result{.prize = prizes[static_cast<std::size_t>(round) % prizes.size()],
                        .is_available = true};
  result.point = points[static_cast<std::size_t>(result.prize)];
  if (result.point > 0 && result.prize % 2 == 1) result.ad = result.prize == 5 ? 2 : 1;
  if (round % 4 == 3) {
    account.nextRoundAt = CommandContext::Now() + CommandContext::MinigameCooldownSeconds;
    result.is_available = false;
    result.available_at = account.nextRoundAt;
  }
  account.status.point += result.point;
  account.videoPrize = result.point * result.ad;
  context.Respond(result);
}

void RewardMinigame(CommandContext& context) {
  const std::int32_t prize = std::exchange(context.account.videoPrize, 0);
  context.account.status.point += prize;
  context.Respond(MinigamePoints{prize});
}

}  // namespace

const Commands MoneyCommands{
    {"013001", PlayMinigame},
    {"013002", RewardMinigame},
    {"013003", DescribeMinigame},
    {"050001", [](CommandContext& context) { context.Respond(context.account.status); }},
    {"050011", RefillTickets},
    {"050018", RewardVideo},
    {"060004", Exchange},
    {"080001", ListProducts},
    {"080002", BuyProduct},
};

}  // namespace Plotvane::Demo
