#include "ui/minigames/Minigames.h"

#include "base/Log.h"

namespace Plotvane {

void Minigames::Register(IMinigameScreen& game) {
  const std::string name = game.Name();
  if (!games.try_emplace(name, &game).second)
    Log::Error("Error: minigame " + name + " is already registered at Minigames");
}

std::vector<std::string> Minigames::GetNames() const {
  std::vector<std::string> names;
  for (const auto& [name, game] : games) names.push_back(name);
  return names;
}

// Opens a mini-game. `current` refers to it until it has closed.
void Minigames::StartGame(const std::string& name, IMinigameScreen::Callbacks callbacks) {
  const auto found = games.find(name);
  if (found == games.end()) return;
  IMinigameScreen& game = *found->second;
  current = &game;
  callbacks.onExit = [this, onExit = std::move(callbacks.onExit)] {
    current = nullptr;
    if (onExit) onExit();
  };
  game.StartGame(std::move(callbacks));
  game.SetPoints(playerPoints);
}

bool Minigames::Back() {
  if (!current) return false;
  current->Back();
  return true;
}

void Minigames::SetAvailable(bool canStartRound) {
  for (const auto& [name, game] : games) game->SetAvailable(canStartRound);
}

void Minigames::SetPoints(int newPoints) {
  playerPoints = newPoints;
  for (const auto& [name, game] : games) game->SetPoints(playerPoints);
}

}  // namespace Plotvane
