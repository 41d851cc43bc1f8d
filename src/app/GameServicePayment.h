#pragma once

#include "app/GameService.h"

// For the service's own source files.
namespace Plotvane {

/// Sends a call that costs, unless an earlier one of the same name turns out to have been carried out.
template <class Response>
Task<Result<GameService::UserStatus>> GameService::Pay(Payment payment, Task<Result<Response>> call) {
  if (openPayment) {
    const std::string earlier = openPayment->name;
    const Result<bool> wasDone = co_await SettlePayment();
    if (!wasDone) co_return tl::unexpected(wasDone.error());
    if (*wasDone && earlier == payment.name) co_return status;
  }
  if (paidFor.contains(payment.name)) co_return status;

  const ProductEntry* const product = FindProduct(payment.productId);
  const int episode = product ? product->episodeId : 0;
  payment.owned = product ? product->count : 0;
  payment.balance = status.Balance(payment.currency);
  openPayment = std::move(payment);
  if (openPayment->isForStep) KeepPayments();
  Result<Response> answer = co_await call;
  bool isComplete = answer && answer->userStatus;
  if constexpr (requires { answer->purchasedLocalProducts; }) {
    isComplete = isComplete && answer->purchasedLocalProducts;
    if (isComplete) KeepProducts(answer->purchasedLocalProducts, episode);
  }
  if (isComplete) {
    ClosePayment(true);
    co_return ConvertUserStatus(*answer->userStatus);
  }

  Failure failure =
      answer ? Failure{.message = "invalid response data", .mayHaveHappened = true} : answer.error();
  if (!failure.mayHaveHappened) {
    ClosePayment(false);
    // Another device may have spent what is shown here. Nobody has to wait for that.
    refresh.Stop();
    if (!failure.isTakenOver) refresh = environment.scheduler.Start(TellBalances());
    co_return tl::unexpected(failure);
  }
  const Result<bool> wasDone = co_await SettlePayment();
  if (wasDone && *wasDone) co_return status;
  if (!wasDone && wasDone.error().isTakenOver) co_return tl::unexpected(wasDone.error());
  failure.mayHaveHappened = !wasDone;
  co_return tl::unexpected(failure);
}

/// Sends a call that may raise a balance: only before does it tell what an earlier payment has taken.
template <class Response>
Task<Result<Response>> GameService::AfterPayments(Task<Result<Response>> call) {
  const Result<> known = co_await SettleEarlierPayment();
  if (!known) co_return tl::unexpected(known.error());
  co_return co_await std::move(call);
}

/// Sends a call that moves the reader on the server once the one before has arrived. Repeated after a newer
/// one, it would take the reader back.
template <class Response>
Task<Result<Response>> GameService::InOrder(Task<Result<Response>> call) {
  const std::function<bool()> isFree = [this] { return !isMoving; };
  while (isMoving) co_await environment.scheduler.Until(isFree);
  struct Turn {
    explicit Turn(bool& taken) : taken(taken) { taken = true; }
    ~Turn() { taken = false; }
    bool& taken;
  };
  const Turn turn(isMoving);
  co_return co_await std::move(call);
}

}  // namespace Plotvane
