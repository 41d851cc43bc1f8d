#include "app/GameService.h"

namespace Plotvane {

GameService::GameService(Environment environment, ApiSettings settings, ApiClient::Identity identity,
                         LinkSettings links, AnalyticsService* analytics)
    : environment(environment),
      packageName(settings.packageName),
      links(std::move(links)),
      analytics(analytics),
      clock(environment.deviceClock),
      api(environment.scheduler, environment.http, std::move(settings), std::move(identity), analytics,
          &clock),
      payments({environment.scheduler, environment.files, environment.types, clock}, *this) {
  payments.onBalancesRefreshed = [this] {
    if (onStatusUpdated) onStatusUpdated(status);
  };
}

Task<Result<GameService::UserStatus>> GameService::GetUserStatus() {
  const auto response = co_await api.GetUserStatus();
  if (!response) co_return tl::unexpected(response.error());
  const Result<> updated = UpdateUserStatus(response->userStatus);
  if (!updated) co_return tl::unexpected(updated.error());
  co_return status;
}

Task<Result<GameService::TicketRefill>> GameService::RequestTicketRefill() {
  // If the response to a payment was lost, the balance shows whether the payment was processed. Wait for that
  // check, because new tickets would distort it.
  const std::function<bool()> isResolved = [this] { return !payments.HasPending(); };
  co_await environment.scheduler.Until(isResolved);
  const auto response = co_await api.RequestTicketRefill();
  if (!response) co_return tl::unexpected(response.error());
  const Result<> updated = UpdateUserStatus(response->userStatus);
  if (!updated) co_return tl::unexpected(updated.error());
  co_return TicketRefill{response->refill, status};
}

GameService::UserStatus GameService::ConvertUserStatus(const Records::UserStatus& record) const {
  const Records::LanguageEntry* const language = FindLanguageById(record.lang);
  return {.userId = record.identifier.value_or(""),
          .language = language ? language->title : std::nullopt,
          .point = record.point,
          .ticket = record.ticket,
          .ruby = record.ruby,
          .freeTicketTime = record.free_ticket_time_stamp,
          .videoBonusTime = record.video_bonus_time_stamp};
}

Result<> GameService::UpdateUserStatus(const std::optional<Records::UserStatus>& receivedStatus) {
  if (!receivedStatus) return Fail("invalid response data");
  status = ConvertUserStatus(*receivedStatus);
  return {};
}

}  // namespace Plotvane
