#include "services/desktop/DesktopLinks.h"

#include <algorithm>
#include <csignal>
#include <cstring>
#include <thread>

#include <spawn.h>
#include <sys/wait.h>
#include <unistd.h>

#include "base/Log.h"
#include "base/Utf.h"

namespace Plotvane {
namespace {

/// Starts a program without a shell, which could interpret parts of the argument as commands. Returns 0 or an
/// error number.
int StartProgram(std::string program, std::string argument) {
  posix_spawn_file_actions_t actions;
  posix_spawn_file_actions_init(&actions);
  // Close inherited file descriptors: a browser could keep our files and connections open after the game
  // exits.
  posix_spawn_file_actions_addclosefrom_np(&actions, STDERR_FILENO + 1);
  // Restore the default action of SIGPIPE, which the game ignores: most programs rely on it to exit when
  // nobody reads their output.
  sigset_t defaultSignals;
  sigemptyset(&defaultSignals);
  sigaddset(&defaultSignals, SIGPIPE);
  posix_spawnattr_t attributes;
  posix_spawnattr_init(&attributes);
  posix_spawnattr_setsigdefault(&attributes, &defaultSignals);
  posix_spawnattr_setflags(&attributes, POSIX_SPAWN_SETSIGDEF);

  char* arguments[] = {program.data(), argument.data(), nullptr};
  pid_t process = 0;
  const int error = posix_spawnp(&process, program.c_str(), &actions, &attributes, arguments, environ);
  posix_spawnattr_destroy(&attributes);
  posix_spawn_file_actions_destroy(&actions);
  // Without `waitpid`, the process would remain as a zombie after its end.
  if (error == 0) std::thread([process] { waitpid(process, nullptr, 0); }).detach();
  return error;
}

/// Returns the scheme of a link in lower case, with its colon, such as "https:". Empty if there is no colon.
std::string GetScheme(const std::string& link) {
  return ToLower(link.substr(0, link.find(':') + 1));
}

bool IsWebAddress(const std::string& link) {
  const auto isSpaceOrControl = [](unsigned char c) { return c <= ' ' || c == 0x7f; };
  if (std::ranges::any_of(link, isSpaceOrControl)) return false;
  const std::string scheme = GetScheme(link);
  return scheme == "http:" || scheme == "https:";
}

}  // namespace

bool DesktopLinks::Open(const std::string& link) {
  if (!IsWebAddress(link)) {
    constexpr std::size_t maxLoggedLength = 20;
    Log::Warning("Ignoring a link that isn't a valid web address. Its scheme is \"" +
                 GetScheme(link).substr(0, maxLoggedLength) + "\"");
    return false;
  }
  const int error = StartProgram("xdg-open", link);
  if (error != 0) Log::Warning(std::string("Unable to start xdg-open: ") + std::strerror(error));
  return error == 0;
}

}  // namespace Plotvane
