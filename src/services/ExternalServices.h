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

/// Takes the values along when it tells of a crash.
class CrashReports {
 public:
  virtual ~CrashReports() = default;
  virtual void SetValue(const std::string& /*key*/, const std::string& /*value*/) {}
};

/// Player accounts and sign-in of the device's game platform.
class PlatformGameServices {
 public:
  struct LocalUser {
    std::string id;
    bool isAuthenticated = false;
  };
  virtual ~PlatformGameServices() = default;
  virtual void Activate(const std::string& /*gameId*/) {}
  virtual std::optional<LocalUser> GetLocalUser() const { return {}; }
  /// Asks the player to sign in; `onFinished` hears once whether that went well.
  virtual Result<> Authenticate(std::function<void(bool)> /*onFinished*/) { return Fail("NotAvailable"); }
};

/// Finds out through which advertisement the player came.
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

/// Messages from the game's makers to its devices.
class PushMessaging {
 public:
  static constexpr const char* Available = "Available";

  virtual ~PushMessaging() = default;
  /// `onChecked` hears `Available`, or the name of what keeps the device from getting messages.
  virtual Result<> CheckDependencies(std::function<void(const std::string& status)> /*onChecked*/) {
    return {};
  }
  /// From now on messages arrive. The device can subscribe once it is registered.
  virtual void Listen(std::function<void()> /*onRegistered*/,
                      std::function<void(const std::string& sender)> /*onMessage*/) {}
  virtual void Subscribe(const std::string& /*topic*/, std::function<void()> /*onSubscribed*/) {}
};

/// Keeps the link that led the player to the store, for the first start after it.
class SocialLogin {
 public:
  virtual ~SocialLogin() = default;
  virtual bool IsInitialized() const { return false; }
  virtual void Initialize(const std::string& /*applicationId*/, std::function<void()> /*onFinished*/) {}
  virtual void ActivateApp() {}
  virtual void FetchDeferredLink(std::function<void(std::optional<std::string>)> /*onFetched*/) {}
};

struct Notification {
  int id = 0;
  std::string title, text;
  Clock::Time time;
};

/// Shows notes outside of the game, later.
class Notifications {
 public:
  virtual ~Notifications() = default;
  /// What the player can switch off in the device's settings.
  virtual Result<> RegisterChannel(const std::string& /*id*/, const std::string& /*name*/,
                                   const std::string& /*description*/) {
    return {};
  }
  /// Takes the place of one with the same number.
  virtual Result<> Schedule(const Notification& /*notification*/, const std::string& /*channel*/) {
    return {};
  }
  /// Whether it still waits or is shown.
  virtual void Cancel(int /*id*/) {}
};

class Links {
 public:
  virtual ~Links() = default;
  /// Shows the page or application behind the link. False when it is no link of a kind that may be opened, or
  /// nothing can open it.
  virtual bool Open(const std::string& /*link*/) { return false; }
};

/// The device's own video player; `video/` tells what it offers.
class AndroidDevice;

/// All external services that the application uses.
struct ExternalServices {
  std::shared_ptr<CrashReports> crashReports = std::make_shared<CrashReports>();
  std::shared_ptr<PlatformGameServices> gameServices = std::make_shared<PlatformGameServices>();
  std::shared_ptr<Attribution> attribution = std::make_shared<Attribution>();
  std::shared_ptr<PushMessaging> pushMessaging = std::make_shared<PushMessaging>();
  std::shared_ptr<SocialLogin> socialLogin = std::make_shared<SocialLogin>();
  std::shared_ptr<Notifications> notifications = std::make_shared<Notifications>();
  std::shared_ptr<Links> links = std::make_shared<Links>();
  /// What the store knows of how the player came; none when it knows nothing, or not yet.
  std::function<std::optional<std::string>()> installReferrer = [] { return std::nullopt; };
  /// Absent ones don't exist on this device.
  std::shared_ptr<RewardedVideoNetwork> rewardedVideos;
  std::shared_ptr<OfferwallNetwork> offerwall;
  std::shared_ptr<InterstitialNetwork> interstitials;
  std::shared_ptr<AndroidDevice> videoPlayer;
};

}  // namespace Plotvane
