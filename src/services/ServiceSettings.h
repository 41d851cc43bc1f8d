#pragma once

#include <filesystem>
#include <string>

#include "base/Fields.h"

namespace Plotvane {

/// Keys and ids of this application at external services. A service whose value is empty is disabled.
struct ServiceSettings {
  std::string rewardedVideoGameId;
  std::string offerwallKey;
  std::string interstitialKey;
  std::string interstitialUnitId;
  std::string segmentedInterstitialUnitId;
  std::string attributionKey;
  std::string socialLoginId;
  std::string gameServicesId;

  static constexpr auto Fields =
      Members(Field{"rewardedVideoGameId", &ServiceSettings::rewardedVideoGameId},
              Field{"offerwallKey", &ServiceSettings::offerwallKey},
              Field{"interstitialKey", &ServiceSettings::interstitialKey},
              Field{"interstitialUnitId", &ServiceSettings::interstitialUnitId},
              Field{"segmentedInterstitialUnitId", &ServiceSettings::segmentedInterstitialUnitId},
              Field{"attributionKey", &ServiceSettings::attributionKey},
              Field{"socialLoginId", &ServiceSettings::socialLoginId},
              Field{"gameServicesId", &ServiceSettings::gameServicesId});

  /// Values that are missing in the file are empty. If the file can't be read, all values are empty.
  static ServiceSettings Load(const std::filesystem::path& file);
};

}  // namespace Plotvane
