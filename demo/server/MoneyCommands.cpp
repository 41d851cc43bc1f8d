#include <algorithm>
#include <array>

#include "Turn.h"

namespace Plotvane::Demo {

using namespace Records;

namespace {

constexpr std::int32_t FullTickets = 5;

void RefillTickets(Turn& turn) {
  UserStatus& status = turn.account.status;
  const bool isDue = status.free_ticket_time_stamp != 0 && Turn::Now() >= status.free_ticket_time_stamp;
  if (isDue) {
    status.ticket = std::max(status.ticket, FullTickets);
    status.free_ticket_time_stamp = 0;
  }
  turn.Answer(isDue);
}

void RewardVideo(Turn& turn) {
  UserStatus& status = turn.account.status;
  const bool isDue = Turn::Now() >= status.video_bonus_time_stamp;
  if (isDue) {
    status.point += turn.Catalogue<DeepLinkBonus>("010007").bonus;
    status.video_bonus_time_stamp = Turn::Now() + Turn::VideoWait;
  }
  turn.Answer(isDue);
}

void Exchange(Turn& turn) {
  const auto command = turn.Read<ExchangeCommand>();
  for (const ExchangeItem& offer : turn.Catalogue<std::vector<ExchangeItem>>("060002")) {
    if (offer.asset_id != Turn::Number(command.asset_id) ||
        offer.ex_asset_num != Turn::Number(command.exchange_asset_num))
      continue;
    turn.Pay(offer.ex_asset_group_id, offer.ex_asset_num);
    turn.Balance(offer.asset_group_id) += offer.asset_num;
    return;
  }
  throw Refused();
}

// --- Options of the story

void ListProducts(Turn& turn) {
  const auto command = turn.Read<LocalProductsCommand>();
  auto products = turn.Offers();
  std::erase_if(products, [&](const PurchasedLocalProduct& product) {
    return product.drama_id != Turn::Number(command.drama_id) ||
           (command.episode_id != "0" && product.episode_id != Turn::Number(command.episode_id));
  });
  for (PurchasedLocalProduct& product : products) {
    product.purchased_num = static_cast<std::int32_t>(
        std::ranges::count(turn.account.products, product.product_key.value_or("")));
  }
  turn.Answer(products);
}

/// What the player owns is not sold again: the answer shows that it is there.
void BuyProduct(Turn& turn) {
  const auto command = turn.Read<LocalPurchaseCommand>();
  const std::int32_t count = Turn::Number(command.product_num);
  if (count < 1 || count > 100) throw Refused();
  for (const PurchasedLocalProduct& product : turn.Offers()) {
    if (product.product_key != command.product_key) continue;
    if (std::ranges::count(turn.account.products, *product.product_key) > 0) return;
    turn.Pay(AssetGroup::Ruby, product.ruby_price * count);
    turn.Pay(AssetGroup::Ticket, product.ticket_price * count);
    turn.account.products.insert(turn.account.products.end(), count, *product.product_key);
    return;
  }
  throw Refused();
}

// --- The mini-game

void DescribeMinigame(Turn& turn) {
  auto game = turn.Catalogue<MinigameStatus>("013003");
  game.is_available = Turn::Now() >= turn.account.nextRoundAt;
  game.available_at = game.is_available ? 0 : turn.account.nextRoundAt;
  turn.Answer(game);
}

/// The prizes come in a fixed order, so that each can be seen. Every second win can be multiplied by an
/// advert, and every fourth round is followed by a rest.
void PlayMinigame(Turn& turn) {
  constexpr std::array<std::int32_t, 8> prizes{1, 0, 3, 2, 0, 5, 4, 0};
  constexpr std::array<std::int32_t, 6> points{0, 10, 20, 30, 50, 100};
  Account& account = turn.account;
  if (Turn::Now() < account.nextRoundAt) throw Refused();
  const std::int32_t round = account.rounds++;
  MinigameResult result{.prize = prizes[static_cast<std::size_t>(round) % prizes.size()],
                        .is_available = true};
  result.point = points[static_cast<std::size_t>(result.prize)];
  if (result.point > 0 && result.prize % 2 == 1) result.ad = result.prize == 5 ? 2 : 1;
  if (round % 4 == 3) {
    account.nextRoundAt = Turn::Now() + Turn::RoundWait;
    result.is_available = false;
    result.available_at = account.nextRoundAt;
  }
  account.status.point += result.point;
  account.videoPrize = result.point * result.ad;
  turn.Answer(result);
}

void RewardMinigame(Turn& turn) {
  const std::int32_t prize = std::exchange(turn.account.videoPrize, 0);
  turn.account.status.point += prize;
  turn.Answer(MinigamePoints{prize});
}

}  // namespace

const Commands MoneyCommands{
    {"013001", PlayMinigame},     {"013002", RewardMinigame},
    {"013003", DescribeMinigame}, {"050001", [](Turn& turn) { turn.Answer(turn.account.status); }},
    {"050011", RefillTickets},    {"050018", RewardVideo},
    {"060004", Exchange},         {"080001", ListProducts},
    {"080002", BuyProduct},
};

}  // namespace Plotvane::Demo
