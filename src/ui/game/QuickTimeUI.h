#pragma once

#include <string>

#include "modules/QuickTimeGames.h"
#include "platform/ui/ImageView.h"
#include "platform/ui/Layout.h"
#include "platform/ui/Text.h"

namespace Plotvane {

/// Shows the current quick-time event, which is a mini-game. `QuickTimeEvents` handles the taps and ends the
/// game.
class QuickTimeUI {
 public:
  /// If the layout lacks a required element, appends an error message to `layoutErrors`.
  QuickTimeUI(Ui::Element& root, std::string& layoutErrors);

  /// Call this once per frame. `downwardOffset`: how far the game is moved down, in canvas units.
  void Show(const QuickTimeGame& game, float downwardOffset);

 private:
  class CountdownRing;

  void BindCountGame(Ui::Binder& binder);
  void BindRhythmGame(Ui::Binder& binder);
  void AddCountdownRing();
  void PrepareNewQuickTimeGame();
  void ShowCountGame(const CountGame& game);
  void ShowRhythmGame(const RhythmGame& game);
  void ShowTrackAndHitZone(const RhythmGame& game);
  void ShowNotes(const RhythmGame& game);
  void FlashOnHitOrMiss(const RhythmGame& game);

  Ui::Element& root;

  // Elements for `CountGame`: the player has to tap a certain number of times before the time runs out.
  Ui::Element* countGameView = nullptr;
  Ui::Element* countHint = nullptr;
  Ui::Element* dial = nullptr;
  Ui::Element* countFlash = nullptr;
  /// Parent of the two texts below.
  Ui::Element* countPanel = nullptr;
  Ui::Text* countText = nullptr;
  Ui::Text* targetCountText = nullptr;
  Ui::Element* reachedIcon = nullptr;
  CountdownRing* countdownRing = nullptr;
  /// Number of taps at the last update.
  int shownPressCount = 0;

  // Elements for `RhythmGame`: the player has to tap at the right moments.
  Ui::Element* rhythmGameView = nullptr;
  Ui::ImageView* track = nullptr;
  Ui::ImageView* hitZone = nullptr;
  Ui::Element* hitZoneFlash = nullptr;
  Ui::Element* noteList = nullptr;
  Ui::Text* hitCountText = nullptr;
  /// Number of notes that the player had hit or missed at the last update.
  std::size_t shownOutcomeCount = 0;
};

}  // namespace Plotvane
