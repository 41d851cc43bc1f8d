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
  /// Creates the game. Returns null on failure; then the game closes immediately.
  using Maker = std::function<std::unique_ptr<IMinigameScreen>()>;
  LazyMinigame(std::string name, Maker make) : name(std::move(name)), make(std::move(make)) {}

  std::string Name() const override { return name; }
  void StartGame(Host host) override {
    if (!game) game = make();
    if (!game) return host.onExit();
    game->SetAvailable(isAvailable);
    game->StartGame(std::move(host));
  }
  void Back() override {
    if (game) game->Back();
  }
  void SetAvailable(bool canStartRound) override {
    isAvailable = canStartRound;
    if (game) game->SetAvailable(canStartRound);
  }
  // The balance isn't stored for later: `Minigames` sets it again after each start.
  void SetPoints(int balance) override {
    if (game) game->SetPoints(balance);
  }

 private:
  const std::string name;
  const Maker make;
  std::unique_ptr<IMinigameScreen> game;
  bool isAvailable = false;
};

}  // namespace Plotvane
