#pragma once

#include <cstring>
#include <filesystem>
#include <stdexcept>
#include <string>

#include <netinet/in.h>
#include <poll.h>
#include <sys/socket.h>
#include <sys/un.h>
#include <unistd.h>

namespace Plotvane {

/// Accepts all connections, but never responds.
class UnresponsiveServer {
 public:
  /// Listens on a free port of this machine.
  UnresponsiveServer() : listener(socket(AF_INET, SOCK_STREAM | SOCK_CLOEXEC, 0)) {
    sockaddr_in address{AF_INET, 0, {htonl(INADDR_LOOPBACK)}, {}};
    Listen(address);
    socklen_t size = sizeof address;
    getsockname(listener, reinterpret_cast<sockaddr*>(&address), &size);
    url = "http://127.0.0.1:" + std::to_string(ntohs(address.sin_port)) + "/";
  }
  /// Listens on a Unix domain socket, like the services of a desktop.
  explicit UnresponsiveServer(const std::filesystem::path& path)
      : listener(socket(AF_UNIX, SOCK_STREAM | SOCK_CLOEXEC, 0)) {
    sockaddr_un address{AF_UNIX, {}};
    std::strncpy(address.sun_path, path.c_str(), sizeof address.sun_path - 1);
    Listen(address);
  }
  ~UnresponsiveServer() { close(listener); }
  UnresponsiveServer(const UnresponsiveServer&) = delete;
  UnresponsiveServer& operator=(const UnresponsiveServer&) = delete;

  /// Returns false if nobody connects within a minute.
  [[nodiscard]] bool WaitForConnection() const {
    pollfd waiting{listener, POLLIN, 0};
    return poll(&waiting, 1, 60'000) == 1;
  }

  std::string url;

 private:
  template <class Address>
  void Listen(const Address& address) const {
    // The operating system completes connections even if the program never accepts them.
    if (bind(listener, reinterpret_cast<const sockaddr*>(&address), sizeof address) != 0 ||
        listen(listener, 16) != 0) {
      throw std::runtime_error("can't listen for connections");
    }
  }

  const int listener;
};

}  // namespace Plotvane
