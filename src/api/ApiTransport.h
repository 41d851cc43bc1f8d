#pragma once

#include <string>
#include <vector>

#include "api/ApiSettings.h"
#include "api/ApiStatus.h"
#include "api/ServerClock.h"
#include "platform/net/HttpClient.h"
#include "platform/net/RequestQueue.h"

namespace Plotvane {

/// Whether to retry a request that got no response.
enum class RetryPolicy {
  Always,
  /// Retry only if the server can't have received the request. For requests that cost tickets or rubies.
  OnlyIfUnsent,
};

/// Sends encoded requests to the game's server and authenticates them with an access token. Network failures
/// are retried with exponential backoff: after 1, 2, 4, 8 and 16 seconds. Requests that the server rejects
/// are not retried.
class ApiTransport {
 public:
  struct Outcome {
    ApiStatus status = ApiStatus::Ok;
    /// Why the request failed.
    std::string message;
    /// `response.status` is 0 if no response arrived.
    HttpResponse response;
    /// True if the request was sent, but it's unknown whether the server has processed it.
    bool mayHaveBeenProcessed = false;

    bool HasResponse() const { return response.status != 0; }
  };

  /// `username` and `password` are the two ids of this installation: see `DeviceId`.
  ApiTransport(Scheduler& scheduler, HttpClient& client, ApiSettings settings, std::string username,
               std::string password, int appTypeId, ServerClock* clock = nullptr);

  Task<Outcome> SendRequest(std::vector<HttpHeader> headers, Bytes body,
                            RetryPolicy retryPolicy = RetryPolicy::Always);

  /// Total time for all attempts of a request, excluding the delays between them.
  std::chrono::milliseconds timeLimit = std::chrono::minutes(2);

 private:
  HttpRequest CreateRequest(std::vector<HttpHeader> headers, Bytes body) const;
  Outcome CheckStatus(HttpResponse response);

  // These functions abort their requests after `remainingTimeout`, and subtract the duration of the requests
  // from it.

  Task<Outcome> SendOnce(HttpRequest request, std::chrono::milliseconds& remainingTimeout);
  Task<> RequestAccessToken(std::chrono::milliseconds& remainingTimeout);
  Task<HttpResponse> Post(HttpRequest request, std::chrono::milliseconds& remainingTimeout);

  Scheduler& scheduler;
  RequestQueue queue;
  const ApiSettings settings;
  const std::string tokenRequestBody;
  ServerClock* const clock;
  /// Used until the server rejects it. Never stored on disk.
  std::string accessToken;
};

}  // namespace Plotvane
