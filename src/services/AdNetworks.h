#pragma once

#include <memory>
#include <string>

namespace Plotvane {

// Interfaces to the three kinds of ad networks. A network calls its `listener` on the main thread. The
// listener can be null.

/// An ad network for videos that the player watches for a reward.
class RewardedVideoNetwork {
 public:
  class IListener {
   public:
    virtual ~IListener() = default;
    virtual void OnInitialized() {}
    virtual void OnVideoLoaded() {}
    /// The ad was closed. `watched` is false if the player closed it before its end.
    virtual void OnFinished(bool /*watched*/) {}
    virtual void OnShowFailed() {}
  };
  IListener* listener = nullptr;

  virtual ~RewardedVideoNetwork() = default;
  virtual bool IsSupported() const { return true; }
  virtual void Initialize(const std::string& gameId) = 0;
  virtual void Load(const std::string& placement) = 0;
  virtual void Show(const std::string& placement) = 0;
};

/// An ad network with rewarded videos and an offerwall: a list of tasks that are rewarded in the network's
/// virtual currency. Connects automatically.
class OfferwallNetwork {
 public:
  class IListener {
   public:
    virtual ~IListener() = default;
    virtual void OnConnected() {}
    virtual void OnRequestCompleted(const std::string& /*placement*/, bool /*hasContent*/) {}
    virtual void OnRequestFailed(const std::string& /*placement*/) {}
    virtual void OnDismissed(const std::string& /*placement*/) {}
    virtual void OnRewardedVideoComplete(const std::string& /*placement*/) {}
    virtual void OnRewardedVideoError() {}
    virtual void OnEarnedCurrency() {}
    virtual void OnRewardRequest(const std::string& /*requestId*/) {}
  };
  IListener* listener = nullptr;

  virtual ~OfferwallNetwork() = default;
  virtual bool IsConnected() const = 0;
  virtual void SetUserId(const std::string& userId) = 0;
  virtual void Request(const std::string& placement) = 0;
  /// Call this only after `OnRequestCompleted` has reported that the placement has content.
  virtual void ShowContent(const std::string& placement) = 0;
  virtual void ShowEarnedCurrencyAlert() = 0;
  virtual void CompleteRewardRequest(const std::string& requestId) = 0;
};

/// An ad network for interstitials: full-screen ads between two sections of the game.
class InterstitialNetwork {
 public:
  /// One ad, which can be loaded and shown once.
  class Ad {
   public:
    class IListener {
     public:
      virtual ~IListener() = default;
      /// The player has watched enough of the ad for the network to pay for it.
      virtual void OnWatched(Ad& ad) = 0;
      virtual void OnClosed(Ad& ad) = 0;
      virtual void OnShowFailed(Ad& ad) = 0;
      virtual void OnLoadFailed(Ad& ad) = 0;
    };
    IListener* listener = nullptr;

    virtual ~Ad() = default;
    virtual void Load() = 0;
    virtual bool IsLoaded() const = 0;
    virtual void Show() = 0;
  };

  virtual ~InterstitialNetwork() = default;
  virtual std::unique_ptr<Ad> Create(const std::string& unitId) = 0;
};

}  // namespace Plotvane
