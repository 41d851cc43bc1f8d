#include "platform/net/RequestQueue.h"

#include <deque>

namespace Plotvane {

struct RequestQueue::State {
  struct WaitingRequest {
    HttpRequest request;
    HttpClient::Callback callback;
  };

  HttpClient& client;
  const int maxActive;
  int activeCount = 0;
  std::deque<WaitingRequest> waiting;

  static void SendWaitingRequests(const std::shared_ptr<State>& state);
};

/// Sends waiting requests until `maxActive` requests are running. Runs again after each response.
void RequestQueue::State::SendWaitingRequests(const std::shared_ptr<State>& state) {
  while (!state->waiting.empty() && state->activeCount < state->maxActive) {
    WaitingRequest next = std::move(state->waiting.front());
    state->waiting.pop_front();
    ++state->activeCount;
    // Capturing `state` keeps it alive until the last callback, even if the queue is destroyed before.
    auto onResponse = [state, callback = std::move(next.callback)](HttpResponse response) {
      callback(std::move(response));
      --state->activeCount;
      SendWaitingRequests(state);
    };
    state->client.Send(std::move(next.request), std::move(onResponse));
  }
}

RequestQueue::RequestQueue(HttpClient& client, int maxActive) : state(new State{client, maxActive}) {}

void RequestQueue::Send(HttpRequest request, HttpClient::Callback callback) {
  state->waiting.push_back({std::move(request), std::move(callback)});
  State::SendWaitingRequests(state);
}

}  // namespace Plotvane
