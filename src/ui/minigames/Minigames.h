#pragma once

#include <map>
#include <string>
#include <vector>

#include "ui/minigames/IMinigameScreen.h"

namespace Plotvane {

/// The registry of all mini-games. The server refers to them by name. One game can be open at a time.
class Minigames {
 public:
  /// The game must outlive this object. If the name is already registered, the new game is ignored.
  void Register(IMinigameScreen& game);
  std::vector<std::string> GetNames() const;

  /// Does nothing if there is no game of this name.
  void StartGame(const std::string& name, IMinigameScreen::Callbacks callbacks);
  /// Whether a game is open.
  bool IsPlaying() const { return current != nullptr; }
  /// Handles the back key. Returns false if no game is open.
  bool Back();

  // These functions apply to all games, not only to the open one.

  void SetAvailable(bool canStartRound);
  void SetPoints(int newPoints);

 private:
  std::map<std::string, IMinigameScreen*> games;
  /// The open game, or null.
  IMinigameScreen* current = nullptr;
  /// The player's balance of points.
  int playerPoints = 0;
};

}  // namespace Plotvane
