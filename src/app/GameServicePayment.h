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
  payment.owned = product ? product->count : 0;
  payment.balance = status.Balance(payment.currency);
  openPayment = std::move(payment);
  if (openPayment->isForStep) KeepPayments();
  Result<Response> answer = co_await call;
  bool isComplete = answer && answer->userStatus;
  if constexpr (requires { answer->purchasedLocalProducts; }) {
    isComplete = isComplete && answer->purchasedLocalProducts;
    if (isComplete) KeepProducts(answer->purchasedLocalProducts);
  }
  if (isComplete) {
    ClosePayment(true);
    co_return ConvertUserStatus(*answer->userStatus);
  }

  Failure failure =
      answer ? Failure{.message = "invalid response data", .mayHaveHappened = true} : answer.error();
  if (!failure.mayHaveHappened) {
    ClosePayment(false);
    co_return tl::unexpected(failure);
  }
  const Result<bool> wasDone = co_await SettlePayment();
  if (wasDone && *wasDone) co_return status;
  failure.mayHaveHappened = !wasDone;
  co_return tl::unexpected(failure);
}

}  // namespace Plotvane
