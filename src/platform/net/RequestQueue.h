#pragma once

#include <memory>

#include "platform/net/HttpClient.h"

namespace Plotvane {

/// Limits the number of concurrent requests. Further requests wait and start in the order of the `Send`
/// calls. A request counts as active until its callback has returned. Copies of a queue share the limit.
class RequestQueue {
 public:
  RequestQueue(HttpClient& client, int maxActive);

  void Send(HttpRequest request, HttpClient::Callback callback);

 private:
  struct State;
  std::shared_ptr<State> state;
};

}  // namespace Plotvane
