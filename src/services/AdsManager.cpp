#include "services/AdsManager.h"

#include <utility>

#include "services/AdUnits.h"

namespace Plotvane {
namespace {

/// By kind, for crash reports.
constexpr const char* Marks[] = {"", "ua", "tj", "am", "ams"};
constexpr const char* WallMark = "tjw";

Task<> AtEndOfFrame(Scheduler& scheduler, AdsManager::Action action) {
  co_await scheduler.EndOfFrame();
  action();
}

}  // namespace

AdsManager::AdsManager(Scheduler& scheduler, const ExternalServices& externalServices,
                       const ServiceSettings& settings, CrashReportMetadata& crashData,
                       const std::string& userId)
    : scheduler(scheduler), crashData(crashData) {
  const auto resultOf = [this](Network kind) {
    return [this, kind](bool success) { OnVideoResult(kind, success); };
  };
  if (externalServices.offerwall && !settings.offerwallKey.empty()) {
    auto unit =
        std::make_unique<OfferwallUnit>(externalServices.offerwall, userId, resultOf(Network::OfferwallVideo),
                                        [this](bool success) { OnWallResult(success); });
    offerwall = unit.get();
    Unit(Network::OfferwallVideo) = std::move(unit);
  }
  if (externalServices.interstitials && !settings.interstitialKey.empty()) {
    for (const auto& [kind, id] :
         {std::pair(Network::SegmentedInterstitial, settings.segmentedInterstitialUnitId),
          std::pair(Network::Interstitial, settings.interstitialUnitId)}) {
      if (id.empty()) continue;
      Unit(kind) =
          std::make_unique<InterstitialUnit>(scheduler, externalServices.interstitials, id, resultOf(kind));
    }
  }
  if (externalServices.rewardedVideos && !settings.rewardedVideoGameId.empty() &&
      externalServices.rewardedVideos->IsSupported()) {
    Unit(Network::RewardedVideo) =
        std::make_unique<RewardedVideoUnit>(scheduler, externalServices.rewardedVideos,
                                            settings.rewardedVideoGameId, resultOf(Network::RewardedVideo));
  }
}

AdsManager::~AdsManager() {
  for (Scheduler::Handle& result : results) result.Stop();
}

std::unique_ptr<AdUnit>& AdsManager::Unit(Network kind) {
  return units[static_cast<std::size_t>(kind)];
}

bool AdsManager::IsReady(Network kind) const {
  const auto& unit = units[static_cast<std::size_t>(kind)];
  return unit && unit->IsReady();
}

AdsManager::Network AdsManager::FirstReadyNetwork() const {
  for (const Network kind : {Network::RewardedVideo, Network::OfferwallVideo, Network::Interstitial,
                             Network::SegmentedInterstitial}) {
    if (IsReady(kind)) return kind;
  }
  return Network::None;
}

void AdsManager::Show(Network kind, Action onSuccess, Action onFailure) {
  current = kind;
  videoSuccess = std::move(onSuccess);
  videoFailure = std::move(onFailure);
  if (!IsReady(kind)) return OnVideoResult(kind, false);
  crashData.SetAdNetwork(Marks[static_cast<std::size_t>(kind)]);
  Unit(kind)->Show();
}

void AdsManager::OnVideoResult(Network kind, bool success) {
  // An older advert that closes late has no say over the present one.
  if (kind != current) return;
  current = Network::None;
  crashData.SetAdNetwork("");
  Action action = std::exchange(success ? videoSuccess : videoFailure, {});
  videoSuccess = videoFailure = {};
  std::erase_if(results, [](const Scheduler::Handle& result) { return result.IsDone(); });
  if (action) results.push_back(scheduler.Start(AtEndOfFrame(scheduler, std::move(action))));
}

void AdsManager::ShowOfferwall(Action onSuccess, Action onFailure) {
  offerwallSuccess = std::move(onSuccess);
  offerwallFailure = std::move(onFailure);
  if (!offerwall || !offerwall->IsReady()) return OnWallResult(false);
  crashData.SetAdNetwork(WallMark);
  offerwall->ShowWall();
}

void AdsManager::OnWallResult(bool success) {
  crashData.SetAdNetwork("");
  const Action action = std::exchange(success ? offerwallSuccess : offerwallFailure, {});
  offerwallSuccess = offerwallFailure = {};
  if (action) action();
}

}  // namespace Plotvane
