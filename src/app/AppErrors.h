#pragma once

#include <type_traits>
#include <utility>

#include "app/AppController.h"

// Included by those source files of `AppController` that call `RetryUntilSuccess`.
namespace Plotvane {

template <class Step>
auto AppController::RetryUntilSuccess(Step step) -> Task<decltype(ValueOf(step()))> {
  using Value = decltype(ValueOf(step()));
  while (true) {
    auto result = co_await step();
    if constexpr (std::is_void_v<Value>) {
      if (result) co_return;
    } else {
      if (result) co_return std::move(*result);
    }
    co_await ShowFailure(result.error());
  }
}

}  // namespace Plotvane
