#include "resources/ZipResourceProvider.h"

#include <algorithm>
#include <memory>

#include <zip.h>

#include "base/Log.h"
#include "base/Utf.h"

namespace Plotvane {
namespace {

constexpr std::size_t ChunkBytes = 1 << 20;
/// Larger files aren't extracted. Without this limit, an archive of a few kilobytes could exhaust memory.
constexpr std::size_t MaxFileBytes = 256 << 20;

/// Returns the message of an error and frees the error.
std::string ConsumeError(zip_error_t& error) {
  std::string message = zip_error_strerror(&error);
  zip_error_fini(&error);
  return message;
}

/// Reads a compressed file to its end. Returns no value if it's corrupt, encrypted or longer than expected.
std::optional<Bytes> ReadToEnd(zip_file_t* file, std::uint64_t expectedBytes) {
  Bytes data;
  while (true) {
    // Allocate memory in chunks, because the archive may declare a wrong size. Always request at least one
    // byte more than expected: the library compares the checksum only when it reaches the end of the file.
    const std::size_t previousBytes = data.size();
    const std::uint64_t remainingBytes = expectedBytes - previousBytes + 1;
    data.resize(previousBytes + std::min<std::uint64_t>(remainingBytes, ChunkBytes));
    const zip_int64_t readBytes = zip_fread(file, data.data() + previousBytes, data.size() - previousBytes);
    if (readBytes < 0) return std::nullopt;
    data.resize(previousBytes + static_cast<std::size_t>(readBytes));
    if (data.size() > expectedBytes) return std::nullopt;
    if (readBytes == 0) return data;
  }
}

/// Extracts a file from a zip archive. Returns no value if the file is corrupt, encrypted or too large.
std::optional<Bytes> Extract(zip_t* archive, std::uint64_t index) {
  zip_stat_t info;
  if (zip_stat_index(archive, index, 0, &info) != 0 || !(info.valid & ZIP_STAT_SIZE)) return std::nullopt;
  if (info.size > MaxFileBytes) {
    Log::Warning(std::string(info.name) + " is too large to be extracted from its archive");
    return std::nullopt;
  }
  const std::unique_ptr<zip_file_t, decltype(&zip_fclose)> file(zip_fopen_index(archive, index, 0),
                                                                zip_fclose);
  if (!file) return std::nullopt;
  auto data = ReadToEnd(file.get(), info.size);
  return data && data->size() == info.size ? std::move(data) : std::nullopt;
}

}  // namespace

/// Opens an archive file. If that fails, logs an error.
ZipResourceProvider::ZipResourceProvider(const std::filesystem::path& file) {
  int code = 0;
  archive = zip_open(file.c_str(), ZIP_RDONLY, &code);
  if (!archive) {
    zip_error_t error;
    zip_error_init_with_code(&error, code);
    Log::Error("Unable to read zip file " + file.native() + " error: " + ConsumeError(error));
  }
  IndexFiles();
}

/// Opens an archive that is already in memory. If that fails, logs an error.
ZipResourceProvider::ZipResourceProvider(Bytes bytes) : memory(std::move(bytes)) {
  zip_error_t error;
  zip_error_init(&error);
  zip_source_t* source = zip_source_buffer_create(memory.data(), memory.size(), 0, &error);
  if (source) archive = zip_open_from_source(source, ZIP_RDONLY, &error);
  if (!archive) {
    // An archive frees its source only if it was opened successfully, so free the source here.
    zip_source_free(source);
    Log::Error("Unable to read zip, error: " + ConsumeError(error));
  }
  IndexFiles();
}

ZipResourceProvider::~ZipResourceProvider() {
  if (archive) zip_discard(archive);
}

/// Indexes the archive's files by their lower-case paths. If several paths differ only in case, the first one
/// is used.
void ZipResourceProvider::IndexFiles() {
  const zip_int64_t count = archive ? zip_get_num_entries(archive, 0) : 0;
  for (zip_int64_t i = 0; i < count; ++i) {
    const auto index = static_cast<std::uint64_t>(i);
    const char* const storedPath = zip_get_name(archive, index, ZIP_FL_ENC_RAW);
    const bool isFile = storedPath && !std::string_view(storedPath).ends_with('/');
    if (!isFile) continue;
    std::string path = ToLower(storedPath);
    const bool isNew = indices.try_emplace(path, index).second;
    if (isNew) paths.push_back(std::move(path));
  }
}

void ZipResourceProvider::LoadDataImplementation(const std::string& path, const BytesCallback& onLoaded) {
  const auto found = indices.find(ToLower(path));
  onLoaded(found == indices.end() ? std::nullopt : Extract(archive, found->second));
}

std::optional<std::vector<std::string>> ZipResourceProvider::ListImplementation(const std::string& subPath) {
  if (!IsOpen()) return std::nullopt;
  const std::string prefix = ToLower(subPath);
  std::vector<std::string> names;
  for (const std::string& path : paths)
    if (path.starts_with(prefix)) names.push_back(path.substr(prefix.size()));
  return names;
}

}  // namespace Plotvane
