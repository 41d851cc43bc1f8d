#include "platform/window/ShaderCache.h"

#include <cstdlib>
#include <system_error>

#include <fcntl.h>
#include <unistd.h>

#include "base/Log.h"

namespace Plotvane {
namespace {

// As Mesa names it, in whose drivers alone these matter.
constexpr const char* FolderVariable = "MESA_SHADER_CACHE_DIR";
constexpr const char* OffVariable = "MESA_SHADER_CACHE_DISABLE";
constexpr const char* Table = "mesa_shader_cache/index";
/// A count, and 65,536 keys of 20 bytes.
constexpr off_t TableSize = 8 + 65536 * 20;

std::error_code Reserve(const std::filesystem::path& file, off_t size) {
  std::error_code error;
  std::filesystem::create_directories(file.parent_path(), error);
  if (error) return error;
  const int descriptor = open(file.c_str(), O_RDWR | O_CREAT | O_CLOEXEC, 0644);
  if (descriptor < 0) return {errno, std::generic_category()};
  const int problem = posix_fallocate(descriptor, 0, size);
  close(descriptor);
  return {problem, std::generic_category()};
}

}  // namespace

void PrepareShaderCache(const std::filesystem::path& folder) {
  setenv(FolderVariable, folder.c_str(), 0);
  const std::filesystem::path table = std::filesystem::path(std::getenv(FolderVariable)) / Table;
  const std::error_code error = Reserve(table, TableSize);
  if (!error) return;
  Log::Warning("Shaders are compiled at each start, as " + table.native() +
               " has no room: " + error.message());
  setenv(OffVariable, "true", 1);
}

}  // namespace Plotvane
