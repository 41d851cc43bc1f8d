#pragma once

#include <memory>
#include <string>

namespace Plotvane {

// The three kinds of companies that show adverts. A network tells its listener what happens on the main
// thread, and stops when the listener is taken away.

/// Videos that are watched for a reward.
class RewardedVideoNetwork {
 public:
  class IListener {
   public:
    virtual ~IListener() = default;
    virtual void OnInitialized() {}
    virtual void OnLoaded() {}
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

/// A wall of offers that pay in a currency of the network, and videos. It connects by itself.
class OfferwallNetwork {
 public:
  class IListener {
   public:
    virtual ~IListener() = default;
    virtual void OnConnected() {}
    virtual void OnRequested(const std::string& /*placement*/, bool /*hasContent*/) {}
    virtual void OnRequestFailed(const std::string& /*placement*/) {}
    virtual void OnDismissed(const std::string& /*placement*/) {}
    virtual void OnVideoComplete(const std::string& /*placement*/) {}
    virtual void OnVideoError() {}
    virtual void OnEarnedCurrency() {}
    virtual void OnRewardRequest(const std::string& /*requestId*/) {}
  };
  IListener* listener = nullptr;

  virtual ~OfferwallNetwork() = default;
  virtual bool IsConnected() const = 0;
  virtual void SetUserId(const std::string& userId) = 0;
  virtual void Request(const std::string& placement) = 0;
  /// Of a placement whose request brought something.
  virtual void ShowContent(const std::string& placement) = 0;
  virtual void ShowEarnedCurrencyAlert() = 0;
  virtual void CompleteRewardRequest(const std::string& requestId) = 0;
};

/// Full-screen adverts between two parts of the game.
class InterstitialNetwork {
 public:
  /// One advert, loaded and shown once.
  class Unit {
   public:
    class IListener {
     public:
      virtual ~IListener() = default;
      /// The advert counts as seen: it has earned money.
      virtual void OnPaid(Unit& unit) = 0;
      virtual void OnClosed(Unit& unit) = 0;
      virtual void OnShowFailed(Unit& unit) = 0;
      virtual void OnLoadFailed(Unit& unit) = 0;
    };
    IListener* listener = nullptr;

    virtual ~Unit() = default;
    virtual void Load() = 0;
    virtual bool IsLoaded() const = 0;
    virtual void Show() = 0;
  };

  virtual ~InterstitialNetwork() = default;
  virtual std::unique_ptr<Unit> Create(const std::string& unitId) = 0;
};

}  // namespace Plotvane
