#pragma once

#include <mutex>
#include <string>
#include <vector>

#include <httplib.h>

namespace Plotvane::Demo {

/// Failures that the server was told to show, each a number of times.
class Faults {
 public:
  /// `how` is one of
  ///   status  answers "X-Status" `value` and does nothing else
  ///   http    answers the HTTP status `value`
  ///   header  adds the header `value` ("Name: text")
  ///   body    answers the bytes `value`, in hexadecimal
  ///   delay   waits `value` milliseconds
  ///   cut     ends the connection in the middle of the answer
  ///   lost    does what was asked and ends the connection without a word
  ///   hash    tells a wrong hash of a file
  ///   omit    leaves the answer to the command `value` out of a batch
  struct Fault {
    std::string at, how, value;
    int times = 1;
    /// 10 spares nine answers before each that fails.
    int every = 1;
    /// Since the last failure. Below 0, so many more are spared at first.
    int spared = 0;
  };

  /// False when there is no such fault.
  bool Add(Fault fault);
  void Clear();

  /// Answers a request to `at` by `handler`, with the failures that are due.
  void Answer(const std::string& at, const httplib::Request& request, httplib::Response& response,
              const httplib::Server::Handler& handler);

 private:
  std::mutex mutex;
  std::vector<Fault> faults;
};

}  // namespace Plotvane::Demo
