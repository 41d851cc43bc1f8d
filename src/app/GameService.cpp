#include "app/GameService.h"

namespace Plotvane {

GameService::GameService(Environment environment, ApiSettings settings, ApiClient::Identity identity,
                         LinkSettings links, AnalyticsService* analytics)
    : environment(std::move(environment)),
      packageName(settings.packageName),
      links(std::move(links)),
      analytics(analytics),
      clock(environment.clock),
      api(environment.scheduler, environment.http, std::move(settings), std::move(identity), analytics,
          &clock),
      payments({environment.scheduler, environment.files, environment.types, clock}, *this) {
  payments.onSettled = [this] {
    if (onStatusSettled) onStatusSettled(status);
  };
}

Task<Result<GameService::UserStatus>> GameService::GetUserStatus() {
  const auto answer = co_await api.GetUserStatus();
  if (!answer) co_return tl::unexpected(answer.error());
  co_return ConvertUserStatus(answer->userStatus);
}

Task<Result<GameService::TicketRefill>> GameService::RequestTicketRefill() {
  // New tickets would hide whether the last one was taken.
  const std::function<bool()> isSettled = [this] { return !payments.IsOpen(); };
  co_await environment.scheduler.Until(isSettled);
  const auto answer = co_await api.RequestTicketRefill();
  if (!answer) co_return tl::unexpected(answer.error());
  const auto status = ConvertUserStatus(answer->userStatus);
  if (!status) co_return tl::unexpected(status.error());
  co_return TicketRefill{answer->refill, *status};
}

GameService::UserStatus GameService::ConvertUserStatus(const Records::UserStatus& record) {
  status = {.userId = record.identifier.value_or(""),
            .point = record.point,
            .ticket = record.ticket,
            .ruby = record.ruby,
            .freeTicketTime = record.free_ticket_time_stamp,
            .videoBonusTime = record.video_bonus_time_stamp};
  for (const Records::LanguageEntry& entry : languages.value_or(std::vector<Records::LanguageEntry>())) {
    if (entry.id != record.lang) continue;
    status.language = entry.title;
    break;
  }
  return status;
}

Result<GameService::UserStatus> GameService::ConvertUserStatus(
    const std::optional<Records::UserStatus>& record) {
  if (!record) return Fail("invalid response data");
  return ConvertUserStatus(*record);
}

}  // namespace Plotvane
