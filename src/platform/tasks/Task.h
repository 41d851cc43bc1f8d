#pragma once

#include <coroutine>
#include <exception>
#include <optional>
#include <type_traits>
#include <utility>

namespace Plotvane {

template <class T = void>
class Task;

namespace TaskDetail {

/// The part of a coroutine's promise that doesn't depend on the type of its result.
struct PromiseBase {
  /// The coroutine that awaits this one. Null if the scheduler started this coroutine.
  std::coroutine_handle<> awaitingCoroutine;
  /// The exception that ended the coroutine, if any.
  std::exception_ptr exception;

  /// Resumes the awaiting coroutine when this coroutine finishes.
  struct FinalAwaiter {
    bool await_ready() noexcept { return false; }
    template <class Promise>
    std::coroutine_handle<> await_suspend(std::coroutine_handle<Promise> finished) noexcept {
      const std::coroutine_handle<> awaiting = finished.promise().awaitingCoroutine;
      return awaiting ? awaiting : std::noop_coroutine();
    }
    void await_resume() noexcept {}
  };

  std::suspend_always initial_suspend() noexcept { return {}; }
  FinalAwaiter final_suspend() noexcept { return {}; }
  void unhandled_exception() { exception = std::current_exception(); }
};

template <class T>
struct Promise : PromiseBase {
  std::optional<T> result;
  Task<T> get_return_object();
  void return_value(T value) { result = std::move(value); }
};

template <>
struct Promise<void> : PromiseBase {
  Task<void> get_return_object();
  void return_void() {}
};

}  // namespace TaskDetail

/// The return type of coroutines: an asynchronous operation that is written like sequential code. It starts
/// when it is awaited or passed to `Scheduler::Start`. Destroying the task cancels it.
///
/// Write coroutines as plain functions that take their parameters by value. A lambda's captures belong to the
/// lambda, which is usually destroyed while the coroutine is still suspended.
template <class T>
class [[nodiscard]] Task {
 public:
  using promise_type = TaskDetail::Promise<T>;

  explicit Task(std::coroutine_handle<promise_type> handle) : handle(handle) {}
  Task(Task&& other) noexcept : handle(std::exchange(other.handle, {})) {}
  Task& operator=(Task&& other) noexcept {
    std::swap(handle, other.handle);
    return *this;
  }
  ~Task() {
    if (handle) handle.destroy();
  }

  bool await_ready() const { return false; }
  std::coroutine_handle<> await_suspend(std::coroutine_handle<> awaitingCoroutine) {
    handle.promise().awaitingCoroutine = awaitingCoroutine;
    return handle;
  }
  T await_resume() {
    if (handle.promise().exception) std::rethrow_exception(handle.promise().exception);
    if constexpr (!std::is_void_v<T>) return std::move(*handle.promise().result);
  }

 private:
  friend class Scheduler;
  std::coroutine_handle<promise_type> handle;
};

namespace TaskDetail {
template <class T>
Task<T> Promise<T>::get_return_object() {
  return Task<T>(std::coroutine_handle<Promise>::from_promise(*this));
}
inline Task<void> Promise<void>::get_return_object() {
  return Task<void>(std::coroutine_handle<Promise>::from_promise(*this));
}
}  // namespace TaskDetail

}  // namespace Plotvane
