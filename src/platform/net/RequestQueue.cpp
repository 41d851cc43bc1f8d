#include "platform/net/RequestQueue.h"

#include <deque>

namespace Plotvane {

struct RequestQueue::State {
  HttpClient& client;
  const int atOnce;
  int inFlight = 0;
  std::deque<std::pair<HttpRequest, HttpClient::Callback>> waiting;

  static void SendNext(const std::shared_ptr<State>& state) {
    while (!state->waiting.empty() && state->inFlight < state->atOnce) {
      auto [request, callback] = std::move(state->waiting.front());
      state->waiting.pop_front();
      ++state->inFlight;
      state->client.Send(std::move(request), [state, callback = std::move(callback)](HttpResponse response) {
        callback(std::move(response));
        --state->inFlight;
        SendNext(state);
      });
    }
  }
};

RequestQueue::RequestQueue(HttpClient& client, int atOnce) : state(new State{client, atOnce}) {}

void RequestQueue::Send(HttpRequest request, HttpClient::Callback callback) {
  state->waiting.emplace_back(std::move(request), std::move(callback));
  State::SendNext(state);
}

}  // namespace Plotvane
