#pragma once

#include <condition_variable>
#include <mutex>
#include <string>
#include <thread>

#include <httplib.h>

#include "RunFramesUntil.h"

namespace Plotvane {

/// Runs a local web server while the object exists. `Server` is httplib::Server or httplib::SSLServer. Routes
/// can be added to `routes` at any time.
template <class Server = httplib::Server>
class TestServer {
 public:
  Server routes;

  template <class... Arguments>
  explicit TestServer(Arguments... arguments) : routes(arguments...) {
    routes.new_task_queue = [] { return new httplib::ThreadPool(32); };
    // Close each connection after its response. Otherwise `Stop` would wait for the open ones.
    routes.set_keep_alive_max_count(1);
    routes.set_tcp_nodelay(true);
    port = routes.bind_to_any_port("127.0.0.1");
    thread = std::thread([this] { routes.listen_after_bind(); });
    while (!routes.is_running()) std::this_thread::yield();
  }
  ~TestServer() { Stop(); }

  /// Stops the server. Connections to its address then fail.
  void Stop() {
    routes.stop();
    if (thread.joinable()) thread.join();
  }

  std::string Url(const std::string& path, const std::string& host = "127.0.0.1") const {
    const char* scheme = std::is_same_v<Server, httplib::Server> ? "http://" : "https://";
    return scheme + host + ":" + std::to_string(port) + path;
  }

 private:
  int port = 0;
  std::thread thread;
};

/// Holds back responses of a test server, so that tests control when they arrive.
class Gate {
 public:
  /// Call this in a request handler. Blocks the request until `ReleaseRequests` releases it, or for a minute
  /// at most.
  void Wait() {
    std::unique_lock lock(mutex);
    ++waiting;
    changed.wait_for(lock, std::chrono::minutes(1), [this] { return open > 0; });
    --waiting;
    --open;
  }
  /// Releases this number of requests: first those that are blocked, then the next ones.
  void ReleaseRequests(int requestCount) {
    std::lock_guard lock(mutex);
    open += requestCount;
    changed.notify_all();
  }
  int WaitingRequestCount() {
    std::lock_guard lock(mutex);
    return waiting;
  }

 private:
  std::mutex mutex;
  std::condition_variable changed;
  int waiting = 0, open = 0;
};

}  // namespace Plotvane
