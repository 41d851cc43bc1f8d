#pragma once

#include <string>

#include "modules/QuickTimeGames.h"
#include "platform/ui/Layout.h"
#include "platform/ui/Picture.h"
#include "platform/ui/Text.h"

namespace Plotvane {

/// Shows the quick-time game that runs. It takes no taps: they are for the game.
class QuickTimeUI {
 public:
  QuickTimeUI(Ui::Element& root, std::string& missing);

  /// Once per frame.
  void Show(const QuickTimeGame& game);

 private:
  void ShowCount(const CountGame& game);
  void ShowRhythm(const RhythmGame& game);

  Ui::Element& root;
  Ui::Element* countGame = nullptr;
  Ui::Text* count = nullptr;
  Ui::Element* timeLeft = nullptr;
  Ui::Element* rhythmGame = nullptr;
  Ui::Picture* track = nullptr;
  Ui::Picture* mark = nullptr;
  Ui::Element* frames = nullptr;
  int shownPresses = 0;
};

}  // namespace Plotvane
