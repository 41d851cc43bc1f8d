#include "platform/files/Folders.h"

#include <cstdlib>

#include <pwd.h>
#include <unistd.h>

namespace Plotvane {
namespace {

std::filesystem::path HomeFolder() {
  if (const char* home = std::getenv("HOME"); home && *home) return home;
  if (const passwd* user = getpwuid(getuid())) return user->pw_dir;
  return std::filesystem::temp_directory_path();
}

/// Returns the folder that an environment variable names, or a default folder in the user's home.
std::filesystem::path BaseFolder(const char* variable, const char* defaultInHome) {
  const char* value = std::getenv(variable);
  // The XDG specification says that relative paths are to be ignored.
  if (value && std::filesystem::path(value).is_absolute()) return value;
  return HomeFolder() / defaultInHome;
}

/// Creates a folder that only the user can access, unless it exists. Errors are ignored, because the first
/// write to the folder then fails and reports the reason.
void CreatePrivateFolder(const std::filesystem::path& folder) {
  std::error_code ignored;
  if (std::filesystem::create_directories(folder, ignored))
    std::filesystem::permissions(folder, std::filesystem::perms::owner_all, ignored);
}

}  // namespace

Folders Folders::ForApplication(const std::string& applicationName) {
  Folders folders{.data = BaseFolder("XDG_DATA_HOME", ".local/share") / applicationName,
                  .cache = BaseFolder("XDG_CACHE_HOME", ".cache") / applicationName};
  CreatePrivateFolder(folders.data);
  CreatePrivateFolder(folders.cache);
  return folders;
}

}  // namespace Plotvane
