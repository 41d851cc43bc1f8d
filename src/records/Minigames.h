#pragma once

#include "records/UserStatus.h"

namespace Plotvane::Records {

struct MinigameStatusCommand {
  static constexpr std::string_view code = "013003";
};

/// `available_at` is the Unix time in seconds at which the next round can be played, or 0 if the server
/// doesn't send a time.
struct MinigameStatus {
  OptionalText game;
  bool badge = false, is_available = false;
  std::int32_t available_at = 0;
  static constexpr auto Fields =
      Members(Field{"game", &MinigameStatus::game}, Field{"badge", &MinigameStatus::badge},
              Field{"is_available", &MinigameStatus::is_available},
              Field{"available_at", &MinigameStatus::available_at});
};

/// Plays a round. The server decides the result.
struct MinigameStartCommand {
  static constexpr std::string_view code = "013001";
};

struct MinigameStartRequest {
  std::optional<MinigameStartCommand> minigameStartCommand = MinigameStartCommand{};
  std::optional<UserStatusCommand> userStatusCommand = UserStatusCommand{};
  static constexpr auto PositionalFields =
      Members(&MinigameStartRequest::minigameStartCommand, &MinigameStartRequest::userStatusCommand);
};

/// The result of a round. Watching a video ad multiplies the points that the player wins by `ad + 1`.
struct MinigameResult {
  std::int32_t point = 0, prize = 0, ad = 0;
  OptionalText adnetwork;
  bool is_available = false;
  std::int32_t available_at = 0;
  static constexpr auto Fields =
      Members(Field{"point", &MinigameResult::point}, Field{"prize", &MinigameResult::prize},
              Field{"ad", &MinigameResult::ad}, Field{"adnetwork", &MinigameResult::adnetwork},
              Field{"is_available", &MinigameResult::is_available},
              Field{"available_at", &MinigameResult::available_at});
};

struct MinigameStartResponse {
  std::optional<MinigameResult> minigameResult;
  std::optional<UserStatus> userStatus;
  static constexpr auto Fields = Members(Field{"013001", &MinigameStartResponse::minigameResult},
                                         Field{"050001", &MinigameStartResponse::userStatus});
};

/// Claims the additional points for watching a video ad after a round.
struct MinigameAdBonusCommand {
  static constexpr std::string_view code = "013002";
};

struct MinigameAdBonusRequest {
  std::optional<MinigameAdBonusCommand> minigameAdBonusCommand = MinigameAdBonusCommand{};
  std::optional<UserStatusCommand> userStatusCommand = UserStatusCommand{};
  static constexpr auto PositionalFields =
      Members(&MinigameAdBonusRequest::minigameAdBonusCommand, &MinigameAdBonusRequest::userStatusCommand);
};

struct MinigamePoints {
  std::int32_t point = 0;
  static constexpr auto Fields = Members(Field{"point", &MinigamePoints::point});
};

struct MinigameAdBonusResponse {
  std::optional<MinigamePoints> minigamePoints;
  std::optional<UserStatus> userStatus;
  static constexpr auto Fields = Members(Field{"013002", &MinigameAdBonusResponse::minigamePoints},
                                         Field{"050001", &MinigameAdBonusResponse::userStatus});
};

}  // namespace Plotvane::Records
