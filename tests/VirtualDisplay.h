#pragma once

#include <cstdlib>
#include <optional>
#include <string>
#include <utility>
#include <vector>

#include <fcntl.h>
#include <signal.h>
#include <sys/wait.h>
#include <unistd.h>

namespace Plotvane {

/// Sets or removes variables of the environment for as long as the object lives.
class Environment {
 public:
  void Set(const char* name, const char* value) {
    const char* old = std::getenv(name);
    saved.emplace_back(name, old ? std::optional<std::string>(old) : std::nullopt);
    value ? setenv(name, value, 1) : unsetenv(name);
  }
  ~Environment() {
    for (const auto& [name, value] : saved) value ? setenv(name, value->c_str(), 1) : unsetenv(name);
  }

 private:
  std::vector<std::pair<const char*, std::optional<std::string>>> saved;
};

/// A screen in memory that behaves like a real one. Windows open on it while it lives.
class VirtualDisplay {
 public:
  /// `lacking` is an extension of its protocol that it doesn't have.
  VirtualDisplay(int width, int height, const char* lacking = nullptr) {
    int ends[2];
    if (pipe(ends) != 0) return;
    const std::string size = std::to_string(width) + "x" + std::to_string(height) + "x24";
    server = fork();
    if (server == 0) {
      dup2(ends[1], 3);
      const int silence = open("/dev/null", O_WRONLY);
      dup2(silence, 2);
      execlp("Xvfb", "Xvfb", "-displayfd", "3", "-screen", "0", size.c_str(), "-nolisten", "tcp", "-noreset",
             lacking ? "-extension" : nullptr, lacking, nullptr);
      _exit(127);
    }
    close(ends[1]);
    // To the end of its line: the server would die of a pipe that is closed before.
    std::string number;
    for (char next; read(ends[0], &next, 1) == 1 && next != '\n';) number += next;
    isAvailable = !number.empty();
    close(ends[0]);
    environment.Set("SDL_VIDEODRIVER", nullptr);
    environment.Set("WAYLAND_DISPLAY", nullptr);
    environment.Set("DISPLAY", (":" + number).c_str());
  }
  ~VirtualDisplay() {
    kill(server, SIGTERM);
    waitpid(server, nullptr, 0);
  }
  VirtualDisplay(const VirtualDisplay&) = delete;
  VirtualDisplay& operator=(const VirtualDisplay&) = delete;

  /// False where Xvfb is not installed.
  bool isAvailable = false;

 private:
  pid_t server = -1;
  Environment environment;
};

}  // namespace Plotvane
