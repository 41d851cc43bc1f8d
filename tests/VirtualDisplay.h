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

/// Changes environment variables, and restores them at the end.
class Environment {
 public:
  /// Removes the variable if `value` is null.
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

/// Starts the X server Xvfb, which draws to memory instead of a screen. Windows open on it while the object
/// exists.
class VirtualDisplay {
 public:
  /// `disabledExtension` is an X11 extension that the server doesn't offer.
  VirtualDisplay(int width, int height, const char* disabledExtension = nullptr) {
    int displayPipe[2];
    if (pipe(displayPipe) != 0) return;
    const std::string size = std::to_string(width) + "x" + std::to_string(height) + "x24";
    server = fork();
    if (server == 0) {
      dup2(displayPipe[1], 3);
      dup2(open("/dev/null", O_WRONLY), STDERR_FILENO);
      execlp("Xvfb", "Xvfb", "-displayfd", "3", "-screen", "0", size.c_str(), "-nolisten", "tcp", "-noreset",
             disabledExtension ? "-extension" : nullptr, disabledExtension, nullptr);
      _exit(127);
    }
    close(displayPipe[1]);
    const std::string number = ReadLine(displayPipe[0]);
    isAvailable = !number.empty();
    close(displayPipe[0]);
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

  /// False if Xvfb isn't installed.
  bool isAvailable = false;

 private:
  /// Reads the line break too: Xvfb would exit if the pipe was closed before it has written the whole line.
  static std::string ReadLine(int fileDescriptor) {
    std::string line;
    char next;
    while (read(fileDescriptor, &next, 1) == 1 && next != '\n') line += next;
    return line;
  }

  pid_t server = -1;
  Environment environment;
};

}  // namespace Plotvane
