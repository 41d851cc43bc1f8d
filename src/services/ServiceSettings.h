#pragma once

#include <filesystem>
#include <string>

#include "base/Fields.h"

namespace Plotvane {

/// How this build is known to the services around the game. An empty value switches its service off.
struct ServiceSettings {
  std::string rewardedVideoGameId;
  std::string offerwallKey;
  std::string interstitialKey;
  std::string interstitialUnitId;
  std::string segmentedInterstitialUnitId;
  std::string attributionKey;
  std::string socialLoginId;
  std::string gameServicesId;

  static constexpr auto Fields() {
    return Members(Field{"rewardedVideoGameId", &ServiceSettings::rewardedVideoGameId},
                   Field{"offerwallKey", &ServiceSettings::offerwallKey},
                   Field{"interstitialKey", &ServiceSettings::interstitialKey},
                   Field{"interstitialUnitId", &ServiceSettings::interstitialUnitId},
                   Field{"segmentedInterstitialUnitId", &ServiceSettings::segmentedInterstitialUnitId},
                   Field{"attributionKey", &ServiceSettings::attributionKey},
                   Field{"socialLoginId", &ServiceSettings::socialLoginId},
                   Field{"gameServicesId", &ServiceSettings::gameServicesId});
  }

  /// What the file lacks is empty.
  static ServiceSettings Load(const std::filesystem::path& file);
};

}  // namespace Plotvane
