#pragma once

#include <functional>
#include <optional>
#include <string>

namespace Plotvane {

/// The screen of a mini-game. The server decides whether the player wins; the game only requests and
/// displays the results.
class IMinigameScreen {
 public:
  struct PlayResult {
    /// Points that the player has won. 0 if the player has lost.
    int points = 0;
    /// Name of the symbol that the game shows for a win. If empty, the game selects one.
    std::string symbol;
  };
  /// Passes the result to the game, or nothing if the request has failed. The player can then try again.
  using ResultCallback = std::function<void(std::optional<PlayResult>)>;

  /// Set by the code that opens the game.
  struct Callbacks {
    /// Called when the player starts a round. Must request the result from the server and pass it to
    /// `passResultToGame`, or pass `std::nullopt` if the request has failed.
    std::function<void(ResultCallback passResultToGame)> onRequestResult;
    /// Called at the end of a round, when the player has seen the result and dismissed it.
    std::function<void()> onResultDismissed;
    /// Called when the game has closed.
    std::function<void()> onExit;
  };

  virtual ~IMinigameScreen() = default;

  virtual std::string Name() const = 0;
  virtual void StartGame(Callbacks callbacks) = 0;
  /// Handles the back key: closes the game, unless an animation is running.
  virtual void Back() = 0;
  /// Sets whether the player can start a round now.
  virtual void SetAvailable(bool canStartRound) = 0;
  /// Sets the player's balance of points, which the game displays.
  virtual void SetPoints(int playerPoints) = 0;
};

}  // namespace Plotvane
