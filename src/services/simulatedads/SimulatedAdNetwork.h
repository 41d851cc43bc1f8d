#pragma once

#include <memory>

#include "base/Result.h"
#include "platform/ui/Canvas.h"
#include "platform/ui/Text.h"
#include "services/AdNetworks.h"
#include "ui/common/LocalizedText.h"

namespace Plotvane {

/// Stand-in for a rewarded video network, so that all features with ads can be tested without a real one.
/// Shows a card with a countdown over the screen. Closing the card early counts as not watching the ad.
class SimulatedAdNetwork : public RewardedVideoNetwork {
 public:
  /// Returns null and sets `error` if the layout of the simulated ad can't be loaded.
  static std::shared_ptr<SimulatedAdNetwork> Create(Ui::Canvas& canvas, LocalizedText& texts,
                                                    std::string& error);
  ~SimulatedAdNetwork() override;

  void Initialize(const std::string& gameId) override;
  void Load(const std::string& placement) override;
  void Show(const std::string& placement) override;

 private:
  SimulatedAdNetwork(Ui::Canvas& canvas, std::shared_ptr<Ui::Element> card)
      : canvas(canvas), card(std::move(card)) {}
  /// Finds the card's elements and adds the handlers. Returns an error message if an element is missing.
  ErrorMessage BindUIElements();
  void AdvanceCountdown(float seconds);
  void CloseAd();

  Ui::Canvas& canvas;
  const std::shared_ptr<Ui::Element> card;
  Ui::Text* countdownText = nullptr;
  Ui::Element* progressBar = nullptr;
  /// Shown during the countdown.
  Ui::Element* runningView = nullptr;
  /// Shown after the countdown.
  Ui::Element* finishedView = nullptr;
  float secondsLeft = 0;
};

}  // namespace Plotvane
