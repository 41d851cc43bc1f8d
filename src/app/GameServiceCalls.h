#pragma once

#include "app/GameService.h"
#include "base/Log.h"
#include "storage/BinarySerializer.h"

// For the service's own source files.
namespace Plotvane {

template <class Record>
std::optional<Record> GameService::ReadKept(const std::string& file) const {
  const auto bytes = environment.files.Read(file);
  return bytes ? BinarySerializer(environment.types).Deserialize<Record>(*bytes) : std::nullopt;
}

template <class Record>
void GameService::Keep(const std::string& file, const Record& record, const std::string& warning) const {
  environment.files.WriteSoon(file,
                              BinarySerializer(environment.types)
                                  .Serialize(record, {.compression = BinarySerializer::Compression::Deflate}),
                              [warning] { Log::Warning(warning); });
}

/// Sends a call that moves money, and takes over what the player has after it. `answer` gets the rest.
template <class Response>
Task<Result<>> GameService::Take(Task<Result<Response>> call,
                                 std::type_identity_t<std::optional<Response>>* answer, int episodeId) {
  Result<Response> received = co_await std::move(call);
  if (!received) co_return tl::unexpected(received.error());
  bool isComplete = received->userStatus.has_value();
  if constexpr (requires { received->purchasedLocalProducts; }) {
    // What was bought shows in the list. A step between chapters needs none.
    constexpr bool isPurchase = std::is_same_v<Response, Records::LocalPurchaseResponse>;
    isComplete = isComplete && (received->purchasedLocalProducts || !isPurchase);
    if (isComplete) KeepProducts(received->purchasedLocalProducts, episodeId);
  }
  if (!isComplete)
    co_return tl::unexpected<Failure>({.message = "invalid response data", .mayHaveHappened = true});
  ConvertUserStatus(*received->userStatus);
  if (answer) *answer = std::move(*received);
  co_return Result<>();
}

/// Sends a call that moves the reader on the server once the one before has arrived. Repeated after a newer
/// one, it would take the reader back.
template <class Response>
Task<Result<Response>> GameService::InOrder(Task<Result<Response>> call) {
  const Turns::Turn turn = co_await moves.Next(environment.scheduler);
  co_return co_await std::move(call);
}

}  // namespace Plotvane
