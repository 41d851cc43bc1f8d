#pragma once

#include <memory>

#include "platform/net/HttpClient.h"

namespace Plotvane {

/// Holds requests back while `atOnce` others of this queue are in flight; they start in the order in
/// which they were asked for. A request counts until its callback has returned.
class RequestQueue {
 public:
  RequestQueue(HttpClient& client, int atOnce);

  /// The callback also runs when the queue is gone by then, as long as the client lives.
  void Send(HttpRequest request, HttpClient::Callback callback);

 private:
  struct State;
  std::shared_ptr<State> state;
};

}  // namespace Plotvane
