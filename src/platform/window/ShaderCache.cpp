#include "platform/window/ShaderCache.h"

#include <cstdlib>
#include <system_error>

#include <fcntl.h>
#include <unistd.h>

#include "base/Log.h"

namespace Plotvane {
namespace {

// Environment variables of Mesa, and the index file of its shader cache. Other drivers use neither.
constexpr const char* FolderVariable = "MESA_SHADER_CACHE_DIR";
constexpr const char* DisableVariable = "MESA_SHADER_CACHE_DISABLE";
constexpr const char* IndexFile = "mesa_shader_cache/index";
/// The file contains an 8-byte counter and 65,536 keys of 20 bytes each.
constexpr off_t IndexFileSize = 8 + 65536 * 20;

/// Creates the file if necessary and allocates disk space for its full size.
std::error_code AllocateFile(const std::filesystem::path& file, off_t size) {
  std::error_code error;
  std::filesystem::create_directories(file.parent_path(), error);
  if (error) return error;
  const int descriptor = open(file.c_str(), O_RDWR | O_CREAT | O_CLOEXEC, 0644);
  if (descriptor < 0) return {errno, std::generic_category()};
  const int errorNumber = posix_fallocate(descriptor, 0, size);
  close(descriptor);
  return {errorNumber, std::generic_category()};
}

}  // namespace

/// Makes Mesa's graphics drivers cache compiled shaders in `folder`, unless the user has chosen another
/// folder. Disables the cache if there isn't enough disk space.
void PrepareShaderCache(const std::filesystem::path& folder) {
  constexpr int keepExisting = 0, overwrite = 1;
  setenv(FolderVariable, folder.c_str(), keepExisting);
  const std::filesystem::path indexFile = std::filesystem::path(std::getenv(FolderVariable)) / IndexFile;
  // Mesa maps the index file into memory. Writing to a mapped file crashes the process if the disk is full,
  // so the space must be allocated beforehand.
  const std::error_code error = AllocateFile(indexFile, IndexFileSize);
  if (!error) return;
  Log::Warning("The shader cache is disabled, so shaders are compiled at each start: can't allocate " +
               indexFile.native() + ": " + error.message());
  setenv(DisableVariable, "true", overwrite);
}

}  // namespace Plotvane
