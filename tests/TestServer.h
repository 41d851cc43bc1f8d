#pragma once

#include <condition_variable>
#include <mutex>
#include <string>
#include <thread>

#include <httplib.h>

#include "RunFramesUntil.h"

namespace Plotvane {

/// A web server on this machine, for as long as the object lives. `Server` is httplib::Server or
/// httplib::SSLServer; routes are added to `routes`, also while it runs.
template <class Server = httplib::Server>
class TestServer {
 public:
  Server routes;

  template <class... Arguments>
  explicit TestServer(Arguments... arguments) : routes(arguments...) {
    routes.new_task_queue = [] { return new httplib::ThreadPool(32); };
    routes.set_keep_alive_max_count(1);  // `Stop` would wait for every connection that is kept open
    routes.set_tcp_nodelay(true);
    port = routes.bind_to_any_port("127.0.0.1");
    thread = std::thread([this] { routes.listen_after_bind(); });
    while (!routes.is_running()) std::this_thread::yield();
  }
  ~TestServer() { Stop(); }

  /// From now on nobody answers at the address.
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

/// Keeps the server's answers back until `Open`, and tells how many wait at it.
class Gate {
 public:
  void Pass() {
    std::unique_lock lock(mutex);
    ++waiting;
    changed.wait_for(lock, std::chrono::minutes(1), [this] { return open > 0; });
    --waiting;
    --open;
  }
  void Open(int count) {
    std::lock_guard lock(mutex);
    open += count;
    changed.notify_all();
  }
  int Waiting() {
    std::lock_guard lock(mutex);
    return waiting;
  }

 private:
  std::mutex mutex;
  std::condition_variable changed;
  int waiting = 0, open = 0;
};

}  // namespace Plotvane
