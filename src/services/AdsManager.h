#pragma once

#include <array>
#include <functional>
#include <memory>
#include <string>
#include <vector>

#include "platform/tasks/Scheduler.h"
#include "services/CrashReportMetadata.h"
#include "services/ServiceSettings.h"

namespace Plotvane {

class AdUnit;
class OfferwallUnit;

/// Shows adverts of whichever networks this build has.
class AdsManager {
 public:
  enum class Network { None, RewardedVideo, OfferwallVideo, Interstitial, SegmentedInterstitial };
  using Action = std::function<void()>;

  /// `userId` is how the offer wall knows the player.
  AdsManager(Scheduler& scheduler, const ExternalServices& externalServices, const ServiceSettings& settings,
             CrashReportMetadata& crashData, const std::string& userId);
  ~AdsManager();
  AdsManager(const AdsManager&) = delete;
  AdsManager& operator=(const AdsManager&) = delete;

  bool IsReady(Network kind) const;
  /// `None` when there is no advert at all.
  Network FirstReadyNetwork() const;

  /// One of the actions runs once, at the end of a frame and never inside this call: the first when the
  /// advert was seen. Those of an advert that was still on its way never run.
  void Show(Network kind, Action onSuccess, Action onFailure);

  /// The first action runs when the player has closed the wall, the other one when it can't be opened,
  /// perhaps inside this call.
  void ShowOfferwall(Action onSuccess, Action onFailure);

 private:
  std::unique_ptr<AdUnit>& Unit(Network kind);
  void OnVideoResult(Network kind, bool success);
  void OnWallResult(bool success);

  Scheduler& scheduler;
  CrashReportMetadata& crashData;
  /// By kind; none where a network is off.
  std::array<std::unique_ptr<AdUnit>, 5> units;
  OfferwallUnit* offerwall = nullptr;

  /// The advert that is on its way.
  Network current = Network::None;
  Action videoSuccess, videoFailure;
  Action offerwallSuccess, offerwallFailure;
  /// Results that wait for the end of the frame.
  std::vector<Scheduler::Handle> results;
};

}  // namespace Plotvane
