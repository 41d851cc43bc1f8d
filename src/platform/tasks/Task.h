#pragma once

#include <coroutine>
#include <exception>
#include <optional>
#include <utility>

namespace Plotvane {

template <class T = void>
class Task;

namespace TaskDetail {

struct PromiseBase {
  std::coroutine_handle<> waiter;
  std::exception_ptr failure;

  struct Final {
    bool await_ready() noexcept { return false; }
    template <class Promise>
    std::coroutine_handle<> await_suspend(std::coroutine_handle<Promise> done) noexcept {
      const auto waiter = done.promise().waiter;
      return waiter ? waiter : std::noop_coroutine();
    }
    void await_resume() noexcept {}
  };

  std::suspend_always initial_suspend() noexcept { return {}; }
  Final final_suspend() noexcept { return {}; }
  void unhandled_exception() { failure = std::current_exception(); }
};

template <class T>
struct Promise : PromiseBase {
  std::optional<T> value;
  Task<T> get_return_object();
  void return_value(T result) { value = std::move(result); }
  T Take() { return std::move(*value); }
};

template <>
struct Promise<void> : PromiseBase {
  Task<void> get_return_object();
  void return_void() {}
  void Take() {}
};

}  // namespace TaskDetail

/// A flow written as a list of steps that waits without blocking. It starts when it is awaited, or when it is
/// handed to Scheduler::Start, and goes with its owner. Write flows as plain functions with by-value
/// parameters: the captures of a lambda are gone after its first wait.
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
  std::coroutine_handle<> await_suspend(std::coroutine_handle<> waiter) {
    handle.promise().waiter = waiter;
    return handle;
  }
  T await_resume() {
    if (handle.promise().failure) std::rethrow_exception(handle.promise().failure);
    return handle.promise().Take();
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
