#pragma once

#include <string>
#include <vector>

#include "api/ApiSettings.h"
#include "api/ApiStatus.h"
#include "api/ServerClock.h"
#include "platform/net/HttpClient.h"
#include "platform/net/RequestQueue.h"

namespace Plotvane {

/// Whether a request without a response is sent again.
enum class RetryPolicy {
  Always,
  /// Only if the server can't have received it: for requests that cost tickets or rubies.
  OnlyIfUnsent,
};

/// Posts encoded batches with an access token. Failures of the network are retried after 1, 2, 4, 8 and 16
/// seconds; what the server itself refuses is not.
class ApiTransport {
 public:
  struct Outcome {
    ApiStatus status = ApiStatus::Ok;
    /// Why the call failed.
    std::string message;
    /// Empty when no answer came.
    HttpResponse response;
    /// The request was sent, but no response tells whether the server has processed it.
    bool mayHaveBeenProcessed = false;
  };

  /// The install's two identifiers are the account's name and password.
  ApiTransport(Scheduler& scheduler, HttpClient& client, ApiSettings settings, std::string username,
               std::string password, int appTypeId, ServerClock* clock = nullptr);

  Task<Outcome> SendRequest(std::vector<HttpHeader> headers, Bytes body,
                            RetryPolicy retryPolicy = RetryPolicy::Always);

  /// For all attempts of a call together, besides the waits between them.
  std::chrono::milliseconds timeLimit = std::chrono::minutes(2);

 private:
  /// Keeps the token of the answer, or none.
  Task<> RequestOauth(std::chrono::milliseconds& timeLeft);
  /// Takes no longer than what is left, and takes that off.
  Task<HttpResponse> Post(HttpRequest request, std::chrono::milliseconds& timeLeft);
  Outcome CheckStatus(HttpResponse response);

  Scheduler& scheduler;
  RequestQueue queue;
  const ApiSettings settings;
  const std::string tokenForm;
  ServerClock* const clock;
  /// In memory only, and kept until the server refuses it.
  std::string accessToken;
};

}  // namespace Plotvane
