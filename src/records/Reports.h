#pragma once

#include "records/UserStatus.h"

namespace Plotvane::Records {

/// Reports a request that failed: `request` is the request as JSON, `response` the error.
struct ErrorReportCommand {
  static constexpr std::string_view code = "011004";
  OptionalText request, response;
  static constexpr auto Fields = Members(Field{"request", &ErrorReportCommand::request},
                                         Field{"response", &ErrorReportCommand::response});
};

struct ErrorReportRequest {
  std::optional<ErrorReportCommand> errorReportCommand = ErrorReportCommand{};
  static constexpr auto PositionalFields = Members(&ErrorReportRequest::errorReportCommand);
};

using ErrorReportResponse = EmptyResponse;

struct LogReportCommand {
  static constexpr std::string_view code = "011005";
  OptionalText condition, type, trace;
  static constexpr auto Fields =
      Members(Field{"condition", &LogReportCommand::condition}, Field{"type", &LogReportCommand::type},
              Field{"trace", &LogReportCommand::trace});
};

struct LogReportRequest {
  std::optional<LogReportCommand> logReportCommand = LogReportCommand{};
  static constexpr auto PositionalFields = Members(&LogReportRequest::logReportCommand);
};

using LogReportResponse = EmptyResponse;

/// A command with arbitrary string fields. The field "id" is the command's code.
struct GenericCommandRequest {
  Dict<OptionalText> command = Pairs<OptionalText>{{"id", "011003"}};
  static constexpr auto PositionalFields = Members(&GenericCommandRequest::command);
};

using GenericCommandResponse = EmptyResponse;

// --- Requests whose purpose isn't documented

struct Command012001 {
  static constexpr std::string_view code = "012001";
};

struct Request012001 {
  std::optional<Command012001> command012001 = Command012001{};
  static constexpr auto PositionalFields = Members(&Request012001::command012001);
};

using Response012001 = EmptyResponse;

struct Command012002 {
  static constexpr std::string_view code = "012002";
};

struct Request012002 {
  std::optional<Command012002> command012002 = Command012002{};
  std::optional<UserStatusCommand> userStatusCommand = UserStatusCommand{};
  static constexpr auto PositionalFields =
      Members(&Request012002::command012002, &Request012002::userStatusCommand);
};

using Response012002 = UserStatusResponse;

struct Command012004 {
  static constexpr std::string_view code = "012004";
};

struct Request012004 {
  std::optional<Command012004> command012004 = Command012004{};
  static constexpr auto PositionalFields = Members(&Request012004::command012004);
};

struct Response012004 {
  List<std::string> texts;
  static constexpr auto Fields = Members(Field{"012004", &Response012004::texts});
};

}  // namespace Plotvane::Records
