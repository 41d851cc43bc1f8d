#pragma once

#include "records/Wire.h"

namespace Plotvane::Records {

/// The account's balances and settings. Timestamps are Unix times in seconds. `lang` is the id of a
/// LanguageEntry.
struct UserStatus {
  std::int32_t point = 0, ticket = 0, ruby = 0, lang = 0, free_ticket_time_stamp = 0,
               video_bonus_time_stamp = 0;
  OptionalText email, identifier;
  static constexpr auto Fields =
      Members(Field{"point", &UserStatus::point}, Field{"ticket", &UserStatus::ticket},
              Field{"ruby", &UserStatus::ruby}, Field{"lang", &UserStatus::lang},
              Field{"free_ticket_time_stamp", &UserStatus::free_ticket_time_stamp},
              Field{"video_bonus_time_stamp", &UserStatus::video_bonus_time_stamp},
              Field{"email", &UserStatus::email}, Field{"identifier", &UserStatus::identifier});
};

/// Requests the account's status. Most requests include this command, so that their response contains the
/// current balances.
struct UserStatusCommand {
  static constexpr std::string_view code = "050001";
  List<std::string> analyticsAnswers;
  static constexpr auto Fields = Members(Field{"011002", &UserStatusCommand::analyticsAnswers});
};

/// The response to requests that only change balances.
struct UserStatusResponse {
  std::optional<UserStatus> userStatus;
  static constexpr auto Fields = Members(Field{"050001", &UserStatusResponse::userStatus});
};

/// The response to requests that return no data.
struct EmptyResponse {};

/// Sends collected analytics events. `json` has the form {"list":[...]}.
struct AnalyticsCommand {
  static constexpr std::string_view code = "011002";
  OptionalText json;
  static constexpr auto Fields = Members(Field{"json", &AnalyticsCommand::json});
};

/// The ids of the analytics events that the server has stored.
struct AnalyticsEvents {
  List<std::string> analyticsAnswers;
  static constexpr auto Fields = Members(Field{"011002", &AnalyticsEvents::analyticsAnswers});
};

struct UserStatusRequest {
  std::optional<UserStatusCommand> userStatusCommand = UserStatusCommand{};
  std::optional<AnalyticsCommand> analyticsCommand;
  static constexpr auto PositionalFields =
      Members(&UserStatusRequest::userStatusCommand, &UserStatusRequest::analyticsCommand);
};

}  // namespace Plotvane::Records
