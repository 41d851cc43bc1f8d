#pragma once

#include <functional>
#include <memory>
#include <string>

#include "platform/tasks/Scheduler.h"
#include "services/AdNetworks.h"

namespace Plotvane {

/// One kind of advert that can be shown now and then. Tells its owner how each one ended, perhaps more than
/// once.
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
  Task<> Initialize(Scheduler& scheduler, std::string gameId);
  void OnInitialized() override;
  void OnLoaded() override { isLoaded = true; }
  void OnFinished(bool watched) override;
  void OnShowFailed() override { onResult(false); }

  const std::shared_ptr<RewardedVideoNetwork> network;
  Scheduler::Handle start;
  bool isLoaded = false;
};

/// The videos of the network that also has the offer wall, and the wall itself.
class OfferwallUnit : public AdUnit, OfferwallNetwork::IListener {
 public:
  /// `onWallResult` hears whether the wall was closed by the player or could not be opened.
  OfferwallUnit(std::shared_ptr<OfferwallNetwork> network, std::string userId, OnResult onResult,
                OnResult onWallResult);
  ~OfferwallUnit() override;

  bool IsReady() const override { return network->IsConnected(); }
  void Show() override;
  void ShowWall();

 private:
  void OnConnected() override { network->SetUserId(userId); }
  void OnRequested(const std::string& placement, bool hasContent) override;
  void OnRequestFailed(const std::string& placement) override { Tell(placement, false); }
  void OnDismissed(const std::string& placement) override { Tell(placement, true); }
  void OnVideoComplete(const std::string& placement) override;
  void OnVideoError() override { onResult(false); }
  void OnEarnedCurrency() override { network->ShowEarnedCurrencyAlert(); }
  void OnRewardRequest(const std::string& requestId) override { network->CompleteRewardRequest(requestId); }
  void Tell(const std::string& placement, bool success);

  const std::shared_ptr<OfferwallNetwork> network;
  const std::string userId;
  const OnResult onWallResult;
};

/// Has the next advert loaded while the last one is still on the screen.
class InterstitialUnit : public AdUnit, InterstitialNetwork::Unit::IListener {
 public:
  InterstitialUnit(Scheduler& scheduler, std::shared_ptr<InterstitialNetwork> network, std::string unitId,
                   OnResult onResult);
  ~InterstitialUnit() override;

  bool IsReady() const override { return next && next->IsLoaded(); }
  void Show() override;

 private:
  using Advert = std::shared_ptr<InterstitialNetwork::Unit>;

  void Prepare();
  Task<> TryAgain(Advert failed);
  /// An advert that has its successor already has told how it ended.
  void End(const InterstitialNetwork::Unit& advert, bool success);
  void OnPaid(InterstitialNetwork::Unit& advert) override { End(advert, true); }
  void OnClosed(InterstitialNetwork::Unit& advert) override { End(advert, false); }
  void OnShowFailed(InterstitialNetwork::Unit& advert) override;
  void OnLoadFailed(InterstitialNetwork::Unit& advert) override;

  Scheduler& scheduler;
  const std::shared_ptr<InterstitialNetwork> network;
  const std::string unitId;
  Advert next, shown;
  Scheduler::Handle retry;
};

}  // namespace Plotvane
