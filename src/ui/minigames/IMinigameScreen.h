#pragma once

#include <functional>
#include <optional>
#include <string>

namespace Plotvane {

/// A game beside the story. It asks its host for each play, and shows what the server has decided.
class IMinigameScreen {
 public:
  struct PlayResult {
    /// 0 for a lost play.
    int points = 0;
    /// The one that the game shows; may be empty.
    std::string symbol;
  };
  /// None when there was no play: the game rests again.
  using PostResult = std::function<void(std::optional<PlayResult>)>;

  struct Host {
    /// The player starts a play. The answer is given once.
    std::function<void(PostResult postResult)> onRequestResult;
    /// The player has seen the result.
    std::function<void()> onResult;
    /// The game has closed.
    std::function<void()> onExit;
  };

  virtual ~IMinigameScreen() = default;

  virtual std::string Name() const = 0;
  virtual void StartGame(Host host) = 0;
  /// The back key. The game closes, unless it is in the middle of a show.
  virtual void Back() = 0;
  /// Whether the player may play now.
  virtual void SetAvailable(bool available) = 0;
  /// The player's balance.
  virtual void SetPoints(int points) = 0;
};

}  // namespace Plotvane
