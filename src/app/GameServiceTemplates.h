#pragma once

#include "app/GameService.h"
#include "base/Log.h"
#include "storage/BinarySerializer.h"

// Templates used by GameService's own source files.
namespace Plotvane {

template <class Record>
std::optional<Record> GameService::ReadCache(const std::string& file) const {
  const auto bytes = environment.files.Read(file);
  return bytes ? BinarySerializer(environment.types).Deserialize<Record>(*bytes) : std::nullopt;
}

template <class Record>
void GameService::WriteCache(const std::string& file, const Record& record,
                             const std::string& warningOnFailure) const {
  environment.files.WriteAsync(
      file,
      BinarySerializer(environment.types)
          .Serialize(record, {.compression = BinarySerializer::Compression::Deflate}),
      [warningOnFailure] { Log::Warning(warningOnFailure); });
}

/// Whether the response contains the balances and, if a premium option was bought, the list of premium
/// options.
template <class Response>
bool IsPaymentResponseComplete(const Response& response) {
  if constexpr (std::is_same_v<Response, Records::LocalPurchaseResponse>)
    return response.userStatus && response.purchasedLocalProducts;
  return response.userStatus.has_value();
}

// Stores the balances and products in the response to a payment. Fails if the response lacks them.
template <class Response>
Result<> GameService::UpdateBalancesAndPremiumOptions(const Response& response, int serverEpisodeId) {
  if (!IsPaymentResponseComplete(response))
    return tl::unexpected<Failure>({.message = "invalid response data", .mayHaveBeenProcessed = true});
  if constexpr (requires { response.purchasedLocalProducts; })
    UpdatePremiumOptions(response.purchasedLocalProducts, serverEpisodeId);
  status = ConvertUserStatus(*response.userStatus);
  return {};
}

template <class Response>
Task<Result<>> GameService::SendRequestAndUpdateAccount(Task<Result<Response>> request, int serverEpisodeId) {
  const Result<Response> response = co_await std::move(request);
  if (!response) co_return tl::unexpected(response.error());
  co_return UpdateBalancesAndPremiumOptions(*response, serverEpisodeId);
}

template <class Response>
Task<Result<>> GameService::SendRequestAndUpdateAccount(Task<Result<Response>> request,
                                                        std::optional<Response>& receivedResponse) {
  Result<Response> response = co_await std::move(request);
  if (!response) co_return tl::unexpected(response.error());
  const Result<> updated = UpdateBalancesAndPremiumOptions(*response);
  if (updated) receivedResponse = std::move(*response);
  co_return updated;
}

template <class Response>
Task<Result<Response>> GameService::SendAfterPendingProgressChanges(Task<Result<Response>> request) {
  const AsyncMutex::Guard lock = co_await progressMutex.Lock(environment.scheduler);
  co_return co_await std::move(request);
}

}  // namespace Plotvane
