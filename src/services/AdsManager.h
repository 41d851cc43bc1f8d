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

/// Shows ads of all networks that are available and configured in this build.
class AdsManager {
 public:
  /// A source of ads. The two kinds of interstitials come from the same ad network.
  enum class Network { None, RewardedVideo, OfferwallVideo, Interstitial, SegmentedInterstitial };
  using Action = std::function<void()>;

  /// `userId` identifies the player to the offerwall network.
  AdsManager(Scheduler& scheduler, const ExternalServices& externalServices, const ServiceSettings& settings,
             CrashReportMetadata& crashData, const std::string& userId);
  ~AdsManager();
  AdsManager(const AdsManager&) = delete;
  AdsManager& operator=(const AdsManager&) = delete;

  bool IsReady(Network network) const;
  /// Returns the first network, in order of preference, that has an ad ready. Returns `None` if there is
  /// none.
  Network FirstReadyNetwork() const;

  /// Shows an ad. Calls `onSuccess` if the player has watched it, otherwise `onFailure`. The callback runs at
  /// the end of a frame, never during this call. If another ad is started before this one has ended, neither
  /// is called.
  void Show(Network network, Action onSuccess, Action onFailure);

  /// Opens the offerwall. Calls `onSuccess` when the player closes it, or `onFailure` if it can't be opened.
  /// The latter may happen during this call.
  void ShowOfferwall(Action onSuccess, Action onFailure);

 private:
  void CreateOfferwallUnit(const ExternalServices& externalServices, const ServiceSettings& settings,
                           const std::string& userId);
  void CreateInterstitialUnits(const ExternalServices& externalServices, const ServiceSettings& settings);
  void CreateRewardedVideoUnit(const ExternalServices& externalServices, const ServiceSettings& settings);
  std::function<void(bool success)> CreateResultHandler(Network network);
  std::unique_ptr<AdUnit>& GetAdUnit(Network network);
  void HandleAdResult(Network network, bool success);
  void HandleOfferwallResult(bool success);

  Scheduler& scheduler;
  CrashReportMetadata& crashData;
  /// Indexed by `Network`. Null if the network isn't available.
  std::array<std::unique_ptr<AdUnit>, 5> units;
  /// The element of `units` that can also show the offerwall, or null.
  OfferwallUnit* offerwall = nullptr;

  /// Network whose ad is being shown.
  Network currentNetwork = Network::None;
  Action onAdSuccess, onAdFailure;
  Action onOfferwallSuccess, onOfferwallFailure;
  /// Tasks that call `onAdSuccess` or `onAdFailure` at the end of the frame.
  std::vector<Scheduler::Handle> pendingActions;
};

}  // namespace Plotvane
