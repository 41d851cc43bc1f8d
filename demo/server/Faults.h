#pragma once

#include <mutex>
#include <string>
#include <vector>

#include <httplib.h>

namespace Plotvane::Demo {

/// Injects failures into responses, for tests.
class Faults {
 public:
  struct Fault {
    /// Which requests fail: "api", "token" or "files".
    std::string at;
    /// What happens to the request:
    ///   status  responds only with the header "X-Status: VALUE", without handling the request
    ///   http    responds only with the HTTP status VALUE, without handling the request
    ///   header  adds the header VALUE ("Name: text") to the response
    ///   body    replaces the body of the response with the bytes VALUE, in hexadecimal
    ///   delay   waits VALUE milliseconds before handling the request
    ///   cut     closes the connection in the middle of the response
    ///   lost    handles the request, but closes the connection without a response
    ///   hash    sends a wrong hash of a file
    ///   omit    removes the response to command VALUE from the response to a batch
    std::string how;
    std::string value;
    /// How many more requests fail.
    int times = 1;
    /// With 10, only each tenth request fails.
    int every = 1;
    /// Requests since the last failure. A negative number lets that many additional requests succeed first.
    int requestsSinceFailure = 0;
  };

  /// Returns false if `fault.how` is unknown.
  bool Add(Fault fault);
  void Clear();

  /// Calls `handler` for a request to `at`, and applies the faults that are due.
  void HandleRequest(const std::string& at, const httplib::Request& request, httplib::Response& response,
                     const httplib::Server::Handler& handler);

 private:
  std::vector<Fault> SelectDueFaults(const std::string& at);

  std::mutex mutex;
  std::vector<Fault> faults;
};

}  // namespace Plotvane::Demo
