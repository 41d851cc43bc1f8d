#include "platform/files/Folders.h"

#include <cstdlib>

#include <pwd.h>
#include <unistd.h>

namespace Plotvane {
namespace {

std::filesystem::path Home() {
  if (const char* home = std::getenv("HOME"); home && *home) return home;
  if (const passwd* user = getpwuid(getuid())) return user->pw_dir;
  return std::filesystem::temp_directory_path();
}

/// The convention ignores relative paths in these variables.
std::filesystem::path BaseFolder(const char* variable, const char* belowHome) {
  const char* value = std::getenv(variable);
  if (value && std::filesystem::path(value).is_absolute()) return value;
  return Home() / belowHome;
}

/// A folder that can't be made shows at the first write into it, which reports why.
void MakePrivate(const std::filesystem::path& folder) {
  std::error_code ignored;
  if (std::filesystem::create_directories(folder, ignored))
    std::filesystem::permissions(folder, std::filesystem::perms::owner_all, ignored);
}

}  // namespace

Folders Folders::OfUser(const std::string& applicationName) {
  Folders folders{.data = BaseFolder("XDG_DATA_HOME", ".local/share") / applicationName,
                  .cache = BaseFolder("XDG_CACHE_HOME", ".cache") / applicationName};
  MakePrivate(folders.data);
  MakePrivate(folders.cache);
  return folders;
}

}  // namespace Plotvane
