#include "services/AdUnits.h"

namespace Plotvane {
namespace {

// Known to the networks by these names.
constexpr const char* VideoPlacement = "rewardedVideo";
constexpr const char* WallPlacement = "OfferWall";

constexpr double SecondsBetweenLoads = 600;

}  // namespace

RewardedVideoUnit::RewardedVideoUnit(Scheduler& scheduler, std::shared_ptr<RewardedVideoNetwork> network,
                                     std::string gameId, OnResult onResult)
    : AdUnit(std::move(onResult)), network(std::move(network)) {
  this->network->listener = this;
  start = scheduler.Start(Initialize(scheduler, std::move(gameId)));
}

RewardedVideoUnit::~RewardedVideoUnit() {
  start.Stop();
  network->listener = nullptr;
}

Task<> RewardedVideoUnit::Initialize(Scheduler& scheduler, std::string gameId) {
  co_await scheduler.NextFrame();
  network->Initialize(gameId);
}

void RewardedVideoUnit::OnInitialized() {
  network->Load(VideoPlacement);
}

void RewardedVideoUnit::Show() {
  isLoaded = false;
  network->Show(VideoPlacement);
}

void RewardedVideoUnit::OnFinished(bool watched) {
  onResult(watched);
  network->Load(VideoPlacement);
}

OfferwallUnit::OfferwallUnit(std::shared_ptr<OfferwallNetwork> network, std::string userId, OnResult onResult,
                             OnResult onWallResult)
    : AdUnit(std::move(onResult)),
      network(std::move(network)),
      userId(std::move(userId)),
      onWallResult(std::move(onWallResult)) {
  this->network->listener = this;
  if (this->network->IsConnected()) OnConnected();
}

OfferwallUnit::~OfferwallUnit() {
  network->listener = nullptr;
}

void OfferwallUnit::Show() {
  network->Request(VideoPlacement);
}

void OfferwallUnit::ShowWall() {
  network->Request(WallPlacement);
}

void OfferwallUnit::OnRequested(const std::string& placement, bool hasContent) {
  if (!hasContent) return Tell(placement, false);
  if (placement == VideoPlacement || placement == WallPlacement) network->ShowContent(placement);
}

void OfferwallUnit::OnVideoComplete(const std::string& placement) {
  if (placement == VideoPlacement) onResult(true);
}

void OfferwallUnit::Tell(const std::string& placement, bool success) {
  if (placement == VideoPlacement) onResult(success);
  if (placement == WallPlacement) onWallResult(success);
}

InterstitialUnit::InterstitialUnit(Scheduler& scheduler, std::shared_ptr<InterstitialNetwork> network,
                                   std::string unitId, OnResult onResult)
    : AdUnit(std::move(onResult)),
      scheduler(scheduler),
      network(std::move(network)),
      unitId(std::move(unitId)) {
  Prepare();
}

InterstitialUnit::~InterstitialUnit() {
  retry.Stop();
  for (const Advert& advert : {next, shown}) {
    if (advert) advert->listener = nullptr;
  }
}

void InterstitialUnit::Prepare() {
  next = network->Create(unitId);
  next->listener = this;
  next->Load();
}

void InterstitialUnit::Show() {
  shown = next;
  shown->Show();
}

void InterstitialUnit::End(const InterstitialNetwork::Unit& advert, bool success) {
  if (&advert != next.get()) return;
  onResult(success);
  Prepare();
}

void InterstitialUnit::OnShowFailed(InterstitialNetwork::Unit& advert) {
  if (&advert == next.get()) onResult(false);
}

void InterstitialUnit::OnLoadFailed(InterstitialNetwork::Unit& advert) {
  if (&advert == next.get()) retry = scheduler.Start(TryAgain(std::move(next)));
}

Task<> InterstitialUnit::TryAgain(Advert failed) {
  // It may still be busy with telling us.
  co_await scheduler.NextFrame();
  failed.reset();
  co_await scheduler.Seconds(SecondsBetweenLoads);
  Prepare();
}

}  // namespace Plotvane
