/*
 * Puts three kinds of ad networks behind one interface. A unit registers as listener of its
 * network or ads, turns their events into calls of `onResult`, and detaches in its destructor.
 * Rewarded videos and interstitials are loaded ahead of `Show()`, while the offerwall unit
 * requests content on demand and shows it once the network reports some. One ad can produce more
 * than one result, so the receiver has to tolerate repeats.
 */
#include "services/AdUnits.h"

namespace Plotvane {
namespace {

// Names of placements (slots for ads), as configured at the ad networks.
constexpr const char* VideoPlacement = "rewardedVideo";
constexpr const char* OfferwallPlacement = "OfferWall";

constexpr double RetryDelaySeconds = 600;

}  // namespace

// --- Rewarded videos

RewardedVideoUnit::RewardedVideoUnit(Scheduler& scheduler, std::shared_ptr<RewardedVideoNetwork> network,
                                     std::string gameId, OnResult onResult)
    : AdUnit(std::move(onResult)), network(std::move(network)) {
  // The parameter `network` hides the member and has been moved from, so only `this->network`
  // still holds the pointer.
  this->network->listener = this;
  initialization = scheduler.Start(InitializeInNextFrame(scheduler, std::move(gameId)));
}

RewardedVideoUnit::~RewardedVideoUnit() {
  // The task uses `this`, so it must not resume after the unit is gone.
  initialization.Stop();
  network->listener = nullptr;
}

Task<> RewardedVideoUnit::InitializeInNextFrame(Scheduler& scheduler, std::string gameId) {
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

// --- Offerwall

OfferwallUnit::OfferwallUnit(std::shared_ptr<OfferwallNetwork> network, std::string userId, OnResult onResult,
                             OnResult onOfferwallResult)
    : AdUnit(std::move(onResult)),
      network(std::move(network)),
      userId(std::move(userId)),
      onOfferwallResult(std::move(onOfferwallResult)) {
  this->network->listener = this;
  // A connection made before the listener was set wasn't reported to this unit, so the user id is
  // sent here instead.
  if (this->network->IsConnected()) OnConnected();
}

OfferwallUnit::~OfferwallUnit() {
  network->listener = nullptr;
}

void OfferwallUnit::Show() {
  network->Request(VideoPlacement);
}

void OfferwallUnit::ShowOfferwall() {
  network->Request(OfferwallPlacement);
}

void OfferwallUnit::OnRequestCompleted(const std::string& placement, bool hasContent) {
  if (!hasContent) return NotifyResult(placement, /*wasShown=*/false);
  if (placement == VideoPlacement || placement == OfferwallPlacement) network->ShowContent(placement);
}

void OfferwallUnit::OnRewardedVideoComplete(const std::string& placement) {
  // `OnDismissed` may report true again for the same video.
  if (placement == VideoPlacement) onResult(true);
}

void OfferwallUnit::NotifyResult(const std::string& placement, bool wasShown) {
  if (placement == VideoPlacement) onResult(wasShown);
  if (placement == OfferwallPlacement) onOfferwallResult(wasShown);
}

// --- Interstitials

InterstitialUnit::InterstitialUnit(Scheduler& scheduler, std::shared_ptr<InterstitialNetwork> network,
                                   std::string unitId, OnResult onResult)
    : AdUnit(std::move(onResult)),
      scheduler(scheduler),
      network(std::move(network)),
      unitId(std::move(unitId)) {
  LoadNextAd();
}

InterstitialUnit::~InterstitialUnit() {
  retry.Stop();
  for (const AdPtr& ad : {nextAd, shownAd}) {
    // Both pointers refer to the same ad until its result is known. `nextAd` is null while a retry
    // is waiting, and `shownAd` until the first `Show()`.
    if (ad) ad->listener = nullptr;
  }
}

void InterstitialUnit::LoadNextAd() {
  nextAd = network->Create(unitId);
  nextAd->listener = this;
  nextAd->Load();
}

void InterstitialUnit::Show() {
  // Copy instead of moving: `HandleShowResult` accepts a result only while the ad is still
  // `nextAd`. `nextAd` must not be null here, which `IsReady()` checks.
  shownAd = nextAd;
  shownAd->Show();
}

/// Reports the result of the ad and loads the next one.
void InterstitialUnit::HandleShowResult(const InterstitialNetwork::Ad& ad, bool wasWatched) {
  // `OnClosed` is also called for an ad that the player has watched. Its result has already been reported,
  // and `nextAd` has been replaced.
  const bool isReported = &ad != nextAd.get();
  if (isReported) return;
  onResult(wasWatched);
  LoadNextAd();
}

void InterstitialUnit::OnShowFailed(InterstitialNetwork::Ad& ad) {
  if (&ad == nextAd.get()) onResult(false);
}

void InterstitialUnit::OnLoadFailed(InterstitialNetwork::Ad& ad) {
  // Moving the pointer out leaves `nextAd` null, so `IsReady()` returns false until `LoadNextAd`
  // runs again.
  if (&ad == nextAd.get()) retry = scheduler.Start(RetryLoading(std::move(nextAd)));
}

Task<> InterstitialUnit::RetryLoading(AdPtr failedAd) {
  // The ad is still calling `OnLoadFailed`: destroy it in the next frame.
  co_await scheduler.NextFrame();
  failedAd.reset();
  // If the new ad fails too, `OnLoadFailed` starts another round, so attempts are at least 600
  // seconds (ten minutes) apart.
  co_await scheduler.Delay(RetryDelaySeconds);
  LoadNextAd();
}

}  // namespace Plotvane
