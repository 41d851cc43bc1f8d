#pragma once

#include <functional>
#include <map>
#include <memory>
#include <optional>
#include <string>

#include "base/Clock.h"
#include "base/Result.h"
#include "services/AdNetworks.h"

namespace Plotvane {

// Services of the device and of third parties, each with a small interface. The base classes do nothing: they
// are used on devices that lack the service. All functions and callbacks are called on the main thread.

/// Reports crashes. Each report contains the values from `SetValue`.
class CrashReports {
 public:
  virtual ~CrashReports() = default;
  virtual void SetValue(const std::string& /*key*/, const std::string& /*value*/) {}
};

/// The platform's game services, where players have one account for all their games.
class PlatformGameServices {
 public:
  struct LocalUser {
    std::string id;
    bool isAuthenticated = false;
  };
  virtual ~PlatformGameServices() = default;
  virtual void Initialize(const std::string& /*gameId*/) {}
  virtual std::optional<LocalUser> GetLocalUser() const { return {}; }
  /// Asks the player to sign in. Calls `onFinished` once, with true on success. Doesn't call it if this
  /// function returns a failure.
  virtual Result<> Authenticate(std::function<void(bool success)> /*onFinished*/) {
    return Fail("NotAvailable");
  }
};

/// Determines which ad led the player to the game.
class Attribution {
 public:
  virtual ~Attribution() = default;
  virtual Result<> Start(const std::string& /*key*/, const std::string& /*applicationId*/,
                         const std::string& /*storeName*/) {
    return {};
  }
  virtual Result<> SendEvent(const std::string& /*name*/,
                             const std::map<std::string, std::string>& /*parameters*/) {
    return {};
  }
};

/// Push messages from the developers to the players' devices.
class PushMessaging {
 public:
  virtual ~PushMessaging() = default;
  /// Checks whether the device can receive messages. If not, passes the reason to `onChecked` as a failure.
  /// Returns a failure if the check can't be started.
  virtual Result<> StartAvailabilityCheck(std::function<void(const Result<>& availability)> /*onChecked*/) {
    return {};
  }
  /// Starts receiving messages. Don't call `Subscribe` before `onRegistered` has been called.
  virtual void Listen(std::function<void()> /*onRegistered*/,
                      std::function<void(const std::string& sender)> /*onMessage*/) {}
  virtual void Subscribe(const std::string& /*topic*/, std::function<void()> /*onSubscribed*/) {}
};

/// Social login service. Provides the deferred deep link: the link that led the player to the app store
/// before the game was installed.
class SocialLogin {
 public:
  virtual ~SocialLogin() = default;
  virtual bool IsInitialized() const { return false; }
  virtual void Initialize(const std::string& /*applicationId*/, std::function<void()> /*onFinished*/) {}
  /// Tells the service that the player has opened the game.
  virtual void ReportAppActivated() {}
  virtual void FetchDeferredDeepLink(std::function<void(std::optional<std::string> link)> /*onFetched*/) {}
};

struct Notification {
  int id = 0;
  std::string title, text;
  Clock::Time time;
};

/// Schedules notifications, which the device shows even if the game is closed.
class Notifications {
 public:
  virtual ~Notifications() = default;
  /// Registers a group of notifications, which the player can switch off in the device's settings.
  virtual Result<> RegisterChannel(const std::string& /*id*/, const std::string& /*name*/,
                                   const std::string& /*description*/) {
    return {};
  }
  /// Schedules a notification, which replaces any other with the same id.
  virtual Result<> Schedule(const Notification& /*notification*/, const std::string& /*channel*/) {
    return {};
  }
  /// Removes a notification that is scheduled or already shown.
  virtual void Cancel(int /*id*/) {}
};

class Links {
 public:
  virtual ~Links() = default;
  /// Opens a link in the browser or another application. Returns false if this type of link isn't allowed or
  /// no application can open it.
  virtual bool Open(const std::string& /*link*/) { return false; }
};

/// The device functions that the Android video player needs. See "video/AndroidDevice.h".
class AndroidDevice;

struct ExternalServices {
  std::shared_ptr<CrashReports> crashReports = std::make_shared<CrashReports>();
  std::shared_ptr<PlatformGameServices> gameServices = std::make_shared<PlatformGameServices>();
  std::shared_ptr<Attribution> attribution = std::make_shared<Attribution>();
  std::shared_ptr<PushMessaging> pushMessaging = std::make_shared<PushMessaging>();
  std::shared_ptr<SocialLogin> socialLogin = std::make_shared<SocialLogin>();
  std::shared_ptr<Notifications> notifications = std::make_shared<Notifications>();
  std::shared_ptr<Links> links = std::make_shared<Links>();
  /// Returns who referred the player to the app store, or nothing while that is unknown.
  std::function<std::optional<std::string>()> installReferrer = [] { return std::nullopt; };

  // The following services are null if the device doesn't support them.
  std::shared_ptr<RewardedVideoNetwork> rewardedVideos;
  std::shared_ptr<OfferwallNetwork> offerwall;
  std::shared_ptr<InterstitialNetwork> interstitials;
  std::shared_ptr<AndroidDevice> androidDevice;
};

}  // namespace Plotvane
