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

// Opens a mini-game. `current` refers to it until it has closed. `host`: the callbacks for the game.
void Minigames::StartGame(const std::string& name, IMinigameScreen::Host host) {
  const auto found = games.find(name);
  if (found == games.end()) return;
  IMinigameScreen& game = *found->second;
  current = &game;
  host.onExit = [this, onExit = std::move(host.onExit)] {
    current = nullptr;
    if (onExit) onExit();
  };
  game.StartGame(std::move(host));
  game.SetPoints(lastBalance);
}

bool Minigames::Back() {
  if (!current) return false;
  current->Back();
  return true;
}

void Minigames::SetAvailable(bool canStartRound) {
  for (const auto& [name, game] : games) game->SetAvailable(canStartRound);
}

void Minigames::SetPoints(int playerBalance) {
  for (const auto& [name, game] : games) game->SetPoints(playerBalance);
  lastBalance = playerBalance;
}

}  // namespace Plotvane
