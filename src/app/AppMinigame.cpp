// The mini-game that the server offers, and what an advert adds to its prizes.

#include <algorithm>
#include <utility>

#include "app/AppFlows.h"
#include "base/Log.h"
#include "ui/minigames/Jackpot.h"

namespace Plotvane {
namespace {

/// Nobody sees an advert in less.
constexpr std::chrono::seconds ShortestAd(3);

}  // namespace

std::unique_ptr<IMinigameScreen> AppController::MakeJackpot() {
  std::string error;
  auto made = Jackpot::Create(menuUI->GameLayer(),
                              {.canvas = stage->canvas,
                               .texts = stage->texts,
                               .mixer = stage->mixer,
                               .settings = settings,
                               .random = stage->random},
                              error);
  if (!made) Log::Error(error);
  return made;
}

void AppController::InitMinigame(const GameService::LoginBonus& bonus) {
  if (!jackpot) {
    jackpot = std::make_unique<LateMinigame>(Jackpot::GameName, [this] { return MakeJackpot(); });
    minigames.Register(*jackpot);
  }
  if (std::ranges::count(minigames.GetNames(), bonus.minigame) == 0) return;
  minigames.SetAvailable(bonus.minigameAvailable);
  if (!bonus.minigameAvailable) AwaitMinigame(bonus.minigameAvailableAt);
  lastPlay = {};
  menu->SetMinigames(bonus.minigameBadge, [this, name = bonus.minigame] { StartMinigame(name); });
}

void AppController::StartMinigame(const std::string& name) {
  menu->HideMenu();
  crashData->SetScreen("mg");
  minigameHold = stage->player.engine.HoldEverything();
  Scheduler& scheduler = stage->scheduler;
  minigames.StartGame(name, {.onRequestResult =
                                 [this, &scheduler](IMinigameScreen::PostResult postResult) {
                                   minigamePlay = scheduler.Start(RequestPlay(std::move(postResult)));
                                 },
                             .onResult = [this, &scheduler] { minigamePlay = scheduler.Start(FinishPlay()); },
                             .onExit = [this, &scheduler] { scheduler.Start(LeaveMinigame()); }});
}

Task<> AppController::RequestPlay(IMinigameScreen::PostResult postResult) {
  auto busy = loading->ShowHUD();
  const auto round = co_await service->RequestMinigameStart();
  busy.reset();
  if (!round) {
    postResult({});
    co_await ShowError(round.error().message);
    co_return;
  }
  const GameService::MinigameStartResult& result = round->result;
  lastPlay = {.multiplier = result.ad + 1};
  if (!result.isAvailable) lastPlay.nextAt = result.availableAt;
  postResult(IMinigameScreen::Play{result.point, result.symbol.value_or("")});
}

Task<> AppController::FinishPlay() {
  if (lastPlay.nextAt) {
    minigames.SetAvailable(false);
    AwaitMinigame(*lastPlay.nextAt);
  }
  co_await MultiplyPrize();
  ApplyUserStatus(service->LatestStatus());
}

Task<> AppController::MultiplyPrize() {
  const LocalizedText& texts = stage->texts;
  const AdsManager::Network network = ads->FirstReadyNetwork();
  if (network == AdsManager::Network::None || lastPlay.multiplier < 2) co_return;
  const std::string offer = texts.Get("GET_ADBONUS_MULTIPLE_POINT", {lastPlay.multiplier});
  if (!co_await menu->ShowConfirm("", offer)) co_return;

  auto busy = loading->ShowHUD();
  const Clock::Time start = clock.Now();
  const bool wasSeen = co_await Watch(network);
  const bool wasShort = clock.Now() - start < ShortestAd;
  if (!wasSeen || wasShort) {
    if (wasSeen) analytics->OnShortAd();
    busy.reset();
    co_await menu->ShowMessage("", texts.Get(wasSeen ? "NO_AD_ERROR_2" : "NO_AD_ERROR"));
    co_return;
  }
  const auto bonus = co_await service->RequestMinigameAdBonus();
  if (bonus) co_return;
  // The answer may have got lost on its way: then the points are there.
  co_await service->GetUserStatus();
  busy.reset();
  co_await ShowError(bonus.error().message);
}

Task<> AppController::LeaveMinigame() {
  crashData->SetScreen("");
  // The player may leave before the prize is counted out, and spend it in the shop.
  ApplyUserStatus(service->LatestStatus());
  const Engine::Hold hold = stage->player.engine.HoldClock();
  minigameHold.reset();
  co_await menu->ShowAd(GameService::BannerPlacement::Slot);
}

void AppController::AwaitMinigame(int availableAt) {
  minigameWait.Stop();
  if (availableAt == 0) return;
  if (UnixNow() >= availableAt) return minigames.SetAvailable(true);
  minigameWait = stage->scheduler.Start(OfferMinigameAt(availableAt));
}

Task<> AppController::OfferMinigameAt(int time) {
  // Not by counting frames: none come while the computer sleeps.
  const std::function<bool()> isTime = [this, time] { return UnixNow() >= time; };
  co_await stage->scheduler.Until(isTime);
  minigames.SetAvailable(true);
}

}  // namespace Plotvane
