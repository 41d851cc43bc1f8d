#pragma once

#include <map>
#include <string>
#include <vector>

#include "ui/minigames/IMinigameScreen.h"

namespace Plotvane {

/// The games that the program has, by the names under which the server knows them, and the one that is
/// played.
class Minigames {
 public:
  /// The game must outlive its last call. The first one of a name stays.
  void Register(IMinigameScreen& game);
  std::vector<std::string> GetNames() const;

  /// Nothing happens when there is no such game.
  void StartGame(const std::string& name, IMinigameScreen::Host host);
  /// Until the game has closed.
  bool IsPlaying() const { return current != nullptr; }
  /// The back key. Whether there was a game to take it.
  bool Back();

  // For all games.
  void SetAvailable(bool available);
  void SetPoints(int points);

 private:
  std::map<std::string, IMinigameScreen*> games;
  IMinigameScreen* current = nullptr;
  int lastPoints = 0;
};

}  // namespace Plotvane
