#pragma once

#include <utility>

#include "app/AppController.h"

// Included by those source files of `AppController` that call `RetryUntilSuccess`.
namespace Plotvane {

template <class T>
Task<T> AppController::RetryUntilSuccess(Operation<T> operation) {
  while (true) {
    Result<T> result = co_await operation();
    if (result) co_return std::move(*result);
    co_await ShowFailure(result.error());
  }
}

}  // namespace Plotvane
