#pragma once

#include <functional>
#include <memory>
#include <string>

#include "platform/tasks/Scheduler.h"
#include "services/AdNetworks.h"

namespace Plotvane {

/// Loads and shows the ads of one network. Calls `onResult` with true if the player has watched an ad,
/// otherwise with false. For some networks, `onResult` is called more than once per ad.
class AdUnit {
 public:
  using OnResult = std::function<void(bool success)>;

  explicit AdUnit(OnResult onResult) : onResult(std::move(onResult)) {}
  virtual ~AdUnit() = default;
  AdUnit(const AdUnit&) = delete;
  AdUnit& operator=(const AdUnit&) = delete;

  virtual bool IsReady() const = 0;
  virtual void Show() = 0;

 protected:
  const OnResult onResult;
};

class RewardedVideoUnit : public AdUnit, RewardedVideoNetwork::IListener {
 public:
  RewardedVideoUnit(Scheduler& scheduler, std::shared_ptr<RewardedVideoNetwork> network, std::string gameId,
                    OnResult onResult);
  ~RewardedVideoUnit() override;

  bool IsReady() const override { return isLoaded; }
  void Show() override;

 private:
  Task<> InitializeInNextFrame(Scheduler& scheduler, std::string gameId);
  void OnInitialized() override;
  void OnVideoLoaded() override { isLoaded = true; }
  void OnFinished(bool watched) override;
  void OnShowFailed() override { onResult(false); }

  const std::shared_ptr<RewardedVideoNetwork> network;
  Scheduler::Handle initialization;
  bool isLoaded = false;
};

/// Shows the rewarded videos and the offerwall of an `OfferwallNetwork`.
class OfferwallUnit : public AdUnit, OfferwallNetwork::IListener {
 public:
  /// `onResult` is called with true when a rewarded video has ended or was closed, and `onOfferwallResult`
  /// when the player closes the offerwall. Both are called with false if nothing can be shown.
  OfferwallUnit(std::shared_ptr<OfferwallNetwork> network, std::string userId, OnResult onResult,
                OnResult onOfferwallResult);
  ~OfferwallUnit() override;

  bool IsReady() const override { return network->IsConnected(); }
  void Show() override;
  void ShowOfferwall();

 private:
  void OnConnected() override { network->SetUserId(userId); }
  void OnRequestCompleted(const std::string& placement, bool hasContent) override;
  void OnRequestFailed(const std::string& placement) override { NotifyResult(placement, /*wasShown=*/false); }
  void OnDismissed(const std::string& placement) override { NotifyResult(placement, /*wasShown=*/true); }
  void OnRewardedVideoComplete(const std::string& placement) override;
  void OnRewardedVideoError() override { onResult(false); }
  void OnEarnedCurrency() override { network->ShowEarnedCurrencyAlert(); }
  void OnRewardRequest(const std::string& requestId) override { network->CompleteRewardRequest(requestId); }
  /// Calls `onResult` if the placement is the rewarded video, or `onOfferwallResult` if it's the offerwall.
  void NotifyResult(const std::string& placement, bool wasShown);

  const std::shared_ptr<OfferwallNetwork> network;
  const std::string userId;
  const OnResult onOfferwallResult;
};

/// Full-screen ads. The next ad is loaded as soon as the current one has been watched or closed.
class InterstitialUnit : public AdUnit, InterstitialNetwork::Ad::IListener {
 public:
  InterstitialUnit(Scheduler& scheduler, std::shared_ptr<InterstitialNetwork> network, std::string unitId,
                   OnResult onResult);
  ~InterstitialUnit() override;

  bool IsReady() const override { return nextAd && nextAd->IsLoaded(); }
  void Show() override;

 private:
  using AdPtr = std::shared_ptr<InterstitialNetwork::Ad>;

  void LoadNextAd();
  /// Destroys the ad that couldn't be loaded, and loads another one after a delay.
  Task<> RetryLoading(AdPtr failedAd);
  void HandleShowResult(const InterstitialNetwork::Ad& ad, bool wasWatched);
  void OnWatched(InterstitialNetwork::Ad& ad) override { HandleShowResult(ad, /*wasWatched=*/true); }
  void OnClosed(InterstitialNetwork::Ad& ad) override { HandleShowResult(ad, /*wasWatched=*/false); }
  void OnShowFailed(InterstitialNetwork::Ad& ad) override;
  void OnLoadFailed(InterstitialNetwork::Ad& ad) override;

  Scheduler& scheduler;
  const std::shared_ptr<InterstitialNetwork> network;
  const std::string unitId;
  /// The ad that is being loaded, ready to be shown, or being shown. Replaced when the player has watched or
  /// closed it.
  AdPtr nextAd;
  /// The latest ad that was shown. It must stay alive after its result is known, because it may still be on
  /// the screen.
  AdPtr shownAd;
  Scheduler::Handle retry;
};

}  // namespace Plotvane
