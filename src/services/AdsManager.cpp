/*
 * Creates a unit for each ad source that is both present and configured, and routes the results to
 * the caller's callbacks. `Show` stores the current network and the callbacks, the unit answers
 * through the handler from `CreateResultHandler`, and `HandleAdResult` accepts the first answer
 * for the current network and schedules the matching callback. The offerwall has its own pair of
 * callbacks, which are called directly. The crash data names the network from the start of a show
 * until its result arrives.
 */
#include "services/AdsManager.h"

#include <utility>

#include "services/AdUnits.h"

namespace Plotvane {
namespace {

/// Names of the networks in crash reports, indexed by `Network`.
constexpr const char* CrashReportNames[] = {"", "ua", "tj", "am", "ams"};
constexpr const char* OfferwallCrashReportName = "tjw";

// `action` is taken by value so that the coroutine owns a copy; the caller's variable is gone by
// the time the frame ends.
Task<> RunAtEndOfFrame(Scheduler& scheduler, AdsManager::Action action) {
  co_await scheduler.EndOfFrame();
  action();
}

}  // namespace

AdsManager::AdsManager(Scheduler& scheduler, const ExternalServices& externalServices,
                       const ServiceSettings& settings, CrashReportMetadata& crashData,
                       const std::string& userId)
    : scheduler(scheduler), crashData(crashData) {
  CreateOfferwallUnit(externalServices, settings, userId);
  CreateInterstitialUnits(externalServices, settings);
  CreateRewardedVideoUnit(externalServices, settings);
}

AdsManager::~AdsManager() {
  // Callbacks that are still waiting for the end of the frame are dropped, so none runs after the
  // manager is destroyed.
  for (Scheduler::Handle& action : pendingActions) action.Stop();
}

void AdsManager::CreateOfferwallUnit(const ExternalServices& externalServices,
                                     const ServiceSettings& settings, const std::string& userId) {
  if (!externalServices.offerwall || settings.offerwallKey.empty()) return;
  const auto onOfferwallResult = [this](bool success) { HandleOfferwallResult(success); };
  auto unit = std::make_unique<OfferwallUnit>(
      externalServices.offerwall, userId, CreateResultHandler(Network::OfferwallVideo), onOfferwallResult);
  // Take the raw pointer before `unit` is moved from. It stays valid because `units` owns the
  // object and its slot is filled only during construction.
  offerwall = unit.get();
  GetAdUnit(Network::OfferwallVideo) = std::move(unit);
}

void AdsManager::CreateInterstitialUnits(const ExternalServices& externalServices,
                                         const ServiceSettings& settings) {
  if (!externalServices.interstitials || settings.interstitialKey.empty()) return;
  const auto create = [&](Network network, const std::string& unitId) {
    // Without an id the slot stays null, and `IsReady` returns false for that kind of
    // interstitial.
    if (unitId.empty()) return;
    GetAdUnit(network) = std::make_unique<InterstitialUnit>(scheduler, externalServices.interstitials, unitId,
                                                            CreateResultHandler(network));
  };
  create(Network::SegmentedInterstitial, settings.segmentedInterstitialUnitId);
  create(Network::Interstitial, settings.interstitialUnitId);
}

void AdsManager::CreateRewardedVideoUnit(const ExternalServices& externalServices,
                                         const ServiceSettings& settings) {
  const std::shared_ptr<RewardedVideoNetwork>& network = externalServices.rewardedVideos;
  // The null check must come before `IsSupported()`, which is called on the network itself.
  if (!network || settings.rewardedVideoGameId.empty() || !network->IsSupported()) return;
  GetAdUnit(Network::RewardedVideo) = std::make_unique<RewardedVideoUnit>(
      scheduler, network, settings.rewardedVideoGameId, CreateResultHandler(Network::RewardedVideo));
}

std::function<void(bool success)> AdsManager::CreateResultHandler(Network network) {
  return [this, network](bool success) { HandleAdResult(network, success); };
}

std::unique_ptr<AdUnit>& AdsManager::GetAdUnit(Network network) {
  return units[static_cast<std::size_t>(network)];
}

bool AdsManager::IsReady(Network network) const {
  const std::unique_ptr<AdUnit>& unit = units[static_cast<std::size_t>(network)];
  return unit && unit->IsReady();
}

AdsManager::Network AdsManager::FirstReadyNetwork() const {
  for (const Network network : {Network::RewardedVideo, Network::OfferwallVideo, Network::Interstitial,
                                Network::SegmentedInterstitial}) {
    if (IsReady(network)) return network;
  }
  return Network::None;
}

void AdsManager::Show(Network network, Action onSuccess, Action onFailure) {
  // Set this before the readiness check, because `HandleAdResult` drops results of any network but
  // the current one. For `None`, slot 0 of `units` is null, so `onFailure` is scheduled.
  currentNetwork = network;
  onAdSuccess = std::move(onSuccess);
  onAdFailure = std::move(onFailure);
  if (!IsReady(network)) return HandleAdResult(network, /*success=*/false);
  crashData.SetAdNetwork(CrashReportNames[static_cast<std::size_t>(network)]);
  GetAdUnit(network)->Show();
}

/// Calls the success or failure callback of the current ad, at the end of the frame.
void AdsManager::HandleAdResult(Network network, bool success) {
  // Ignore duplicate results, and the result of an earlier ad that ends after another one was started.
  if (network != currentNetwork) return;
  // From here on a repeated result no longer matches. For example, an offerwall video can report
  // true on completion and again on dismissal; the second call returns early.
  currentNetwork = Network::None;
  crashData.SetAdNetwork("");
  const Action action = success ? onAdSuccess : onAdFailure;
  onAdSuccess = onAdFailure = {};
  // Calling an empty `std::function` would throw.
  if (!action) return;
  // Remove the handles of finished tasks, otherwise the list would grow with every ad.
  std::erase_if(pendingActions, [](const Scheduler::Handle& pending) { return pending.IsDone(); });
  pendingActions.push_back(scheduler.Start(RunAtEndOfFrame(scheduler, action)));
}

void AdsManager::ShowOfferwall(Action onSuccess, Action onFailure) {
  onOfferwallSuccess = std::move(onSuccess);
  onOfferwallFailure = std::move(onFailure);
  // This path calls `onFailure` before `ShowOfferwall` returns, unlike a failure in `Show`.
  if (!offerwall || !offerwall->IsReady()) return HandleOfferwallResult(/*success=*/false);
  crashData.SetAdNetwork(OfferwallCrashReportName);
  offerwall->ShowOfferwall();
}

void AdsManager::HandleOfferwallResult(bool success) {
  crashData.SetAdNetwork("");
  // Copy the callback, since the member is cleared before the call. A repeated result then finds
  // both members empty and calls nothing.
  const Action action = success ? onOfferwallSuccess : onOfferwallFailure;
  // Reset both callbacks before the call: `action` may open the offerwall again.
  onOfferwallSuccess = onOfferwallFailure = {};
  if (action) action();
}

}  // namespace Plotvane
