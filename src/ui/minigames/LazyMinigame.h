#pragma once

#include <functional>
#include <memory>
#include <string>
#include <utility>

#include "ui/minigames/IMinigameScreen.h"

namespace Plotvane {

/// Creates a game on its first start: its images are large, and many players never start it.
class LazyMinigame : public IMinigameScreen {
 public:
  /// Creates the game. If the result is null, the game closes immediately.
  using Factory = std::function<std::unique_ptr<IMinigameScreen>()>;
  LazyMinigame(std::string name, Factory create) : name(std::move(name)), create(std::move(create)) {}

  std::string Name() const override { return name; }
  void StartGame(Callbacks callbacks) override {
    if (!game) game = create();
    if (!game) return callbacks.onExit();
    game->SetAvailable(isAvailable);
    game->StartGame(std::move(callbacks));
  }
  void Back() override {
    if (game) game->Back();
  }
  void SetAvailable(bool canStartRound) override {
    isAvailable = canStartRound;
    if (game) game->SetAvailable(canStartRound);
  }
  // Ignore the points until the game is created: `Minigames` sets them again after each `StartGame`.
  void SetPoints(int playerPoints) override {
    if (game) game->SetPoints(playerPoints);
  }

 private:
  const std::string name;
  const Factory create;
  std::unique_ptr<IMinigameScreen> game;
  bool isAvailable = false;
};

}  // namespace Plotvane
