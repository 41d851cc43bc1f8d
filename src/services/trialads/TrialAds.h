#pragma once

#include <memory>

#include "platform/ui/Canvas.h"
#include "platform/ui/Text.h"
#include "services/AdNetworks.h"
#include "ui/common/LocalizedText.h"

namespace Plotvane {

/// Stands in for a network of rewarded videos where there is none: a card of our own covers the screen and
/// counts down. Whoever closes it before has not watched it. So everything that adverts lead to can be tried.
class TrialAds : public RewardedVideoNetwork {
 public:
  /// Null and a message when the card's layout can't be read.
  static std::shared_ptr<TrialAds> Create(Ui::Canvas& canvas, LocalizedText& texts, std::string& error);
  ~TrialAds() override;

  void Initialize(const std::string& gameId) override;
  void Load(const std::string& placement) override;
  void Show(const std::string& placement) override;

 private:
  TrialAds(Ui::Canvas& canvas, std::shared_ptr<Ui::Element> card) : canvas(canvas), card(std::move(card)) {}
  std::string Bind();
  void Count(float seconds);
  void Close();

  Ui::Canvas& canvas;
  const std::shared_ptr<Ui::Element> card;
  Ui::Text* number = nullptr;
  Ui::Element *bar = nullptr, *running = nullptr, *finished = nullptr;
  float secondsLeft = 0;
};

}  // namespace Plotvane
