#pragma once

#include <memory>

#include "platform/net/HttpClient.h"

namespace Plotvane {

/// Holds requests back while `atOnce` others of this queue are in flight; they start in the order in
/// which they were asked for. A request counts until its callback has returned. Copies stand for the same
/// queue.
class RequestQueue {
 public:
  RequestQueue(HttpClient& client, int atOnce);

  void Send(HttpRequest request, HttpClient::Callback callback);

 private:
  struct State;
  std::shared_ptr<State> state;
};

}  // namespace Plotvane
