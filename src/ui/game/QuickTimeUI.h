#pragma once

#include <string>

#include "modules/QuickTimeGames.h"
#include "platform/ui/ImageView.h"
#include "platform/ui/Layout.h"
#include "platform/ui/Text.h"

namespace Plotvane {

/// Shows the quick-time game that runs: how it stands, and how long it lasts. It takes no taps: they are for
/// the game.
class QuickTimeUI {
 public:
  QuickTimeUI(Ui::Element& root, std::string& missing);

  /// Once per frame. The display reaches that far down over what stands below it.
  void Show(const QuickTimeGame& game, float overlap);

 private:
  class Clock;

  void ShowCount(const CountGame& game);
  void ShowRhythm(const RhythmGame& game);

  Ui::Element& root;
  Ui::Element* countGame = nullptr;
  Ui::Element* countHint = nullptr;
  Ui::Element* dial = nullptr;
  Ui::Element* countFlash = nullptr;
  Ui::Element* counts = nullptr;
  Ui::Text *count = nullptr, *targetCount = nullptr;
  Ui::Element* reached = nullptr;
  Clock* clock = nullptr;
  Ui::Element* rhythmGame = nullptr;
  Ui::ImageView* track = nullptr;
  Ui::ImageView* mark = nullptr;
  Ui::Element* markFlash = nullptr;
  Ui::Element* frames = nullptr;
  Ui::Text* passedCount = nullptr;
  int shownPresses = 0;
  std::size_t shownOutcomes = 0;
};

}  // namespace Plotvane
