#include "services/desktop/DesktopLinks.h"

#include <algorithm>
#include <cstring>
#include <thread>

#include <spawn.h>
#include <sys/wait.h>
#include <unistd.h>

#include "base/Log.h"
#include "base/Utf.h"

namespace Plotvane {
namespace {

/// Starts the program without a shell; an error number, or 0.
int Start(std::string program, std::string argument) {
  posix_spawn_file_actions_t actions;
  posix_spawn_file_actions_init(&actions);
  // A browser that stays open keeps none of our files and connections.
  posix_spawn_file_actions_addclosefrom_np(&actions, STDERR_FILENO + 1);
  char* words[] = {program.data(), argument.data(), nullptr};
  pid_t started = 0;
  const int error = posix_spawnp(&started, program.c_str(), &actions, nullptr, words, environ);
  posix_spawn_file_actions_destroy(&actions);
  if (error == 0) std::thread([started] { waitpid(started, nullptr, 0); }).detach();
  return error;
}

}  // namespace

bool DesktopLinks::Open(const std::string& link) {
  const std::string scheme = ToLower(link.substr(0, link.find(':') + 1));
  const bool isPlain = std::ranges::none_of(link, [](unsigned char c) { return c <= ' ' || c == 0x7f; });
  if (!isPlain || (scheme != "http:" && scheme != "https:")) {
    Log::Warning("No link that may be opened: it begins with \"" + scheme.substr(0, 20) + "\"");
    return false;
  }
  const int error = Start("xdg-open", link);
  if (error != 0) Log::Warning(std::string("No link can be opened here: ") + std::strerror(error));
  return error == 0;
}

}  // namespace Plotvane
