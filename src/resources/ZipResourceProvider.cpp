#include "resources/ZipResourceProvider.h"

#include <algorithm>
#include <memory>

#include <zip.h>

#include "base/Log.h"
#include "base/Utf.h"

namespace Plotvane {
namespace {

constexpr std::size_t Piece = 1 << 20;
/// A few kilobytes of an archive can claim to hold all memory.
constexpr std::size_t LongestFile = 256 << 20;

std::string Message(zip_error_t& error) {
  std::string message = zip_error_strerror(&error);
  zip_error_fini(&error);
  return message;
}

/// None when the entry is damaged, encrypted or not as long as the archive says.
std::optional<Bytes> Extract(zip_t* archive, std::uint64_t index) {
  zip_stat_t about;
  if (zip_stat_index(archive, index, 0, &about) != 0 || !(about.valid & ZIP_STAT_SIZE)) return std::nullopt;
  if (about.size > LongestFile) {
    Log::Warning(std::string(about.name) + " is too large to be taken out of its archive");
    return std::nullopt;
  }
  const std::unique_ptr<zip_file_t, decltype(&zip_fclose)> file(zip_fopen_index(archive, index, 0),
                                                                zip_fclose);
  if (!file) return std::nullopt;
  Bytes data;
  while (true) {
    // The claimed length is believed piece by piece. One byte more than it makes the reader see the end,
    // where it compares the checksum.
    const std::size_t length = data.size();
    data.resize(length + std::min<std::uint64_t>(about.size - length + 1, Piece));
    const zip_int64_t got = zip_fread(file.get(), data.data() + length, data.size() - length);
    if (got < 0) return std::nullopt;
    data.resize(length + static_cast<std::size_t>(got));
    if (data.size() > about.size) return std::nullopt;
    if (got == 0) break;
  }
  return data.size() == about.size ? std::optional(std::move(data)) : std::nullopt;
}

}  // namespace

ZipResourceProvider::ZipResourceProvider(const std::filesystem::path& file) {
  int code = 0;
  archive = zip_open(file.c_str(), ZIP_RDONLY, &code);
  if (!archive) {
    zip_error_t error;
    zip_error_init_with_code(&error, code);
    Log::Error("Unable to read zip file " + file.native() + " error: " + Message(error));
  }
  IndexEntries();
}

ZipResourceProvider::ZipResourceProvider(Bytes bytes) : memory(std::move(bytes)) {
  zip_error_t error;
  zip_error_init(&error);
  zip_source_t* source = zip_source_buffer_create(memory.data(), memory.size(), 0, &error);
  if (source) archive = zip_open_from_source(source, ZIP_RDONLY, &error);
  if (!archive) {
    zip_source_free(source);
    Log::Error("Unable to read zip, error: " + Message(error));
  }
  IndexEntries();
}

ZipResourceProvider::~ZipResourceProvider() {
  if (archive) zip_discard(archive);
}

void ZipResourceProvider::IndexEntries() {
  const zip_int64_t count = archive ? zip_get_num_entries(archive, 0) : 0;
  for (zip_int64_t i = 0; i < count; ++i) {
    const auto index = static_cast<std::uint64_t>(i);
    const char* stored = zip_get_name(archive, index, ZIP_FL_ENC_RAW);
    if (!stored || std::string_view(stored).ends_with('/')) continue;
    std::string name = ToLower(stored);
    if (entryIndex.try_emplace(name, index).second) names.push_back(std::move(name));
  }
}

void ZipResourceProvider::LoadDataImplementation(const std::string& path, const BytesCallback& onLoaded) {
  const auto entry = entryIndex.find(ToLower(path));
  onLoaded(entry == entryIndex.end() ? std::nullopt : Extract(archive, entry->second));
}

std::optional<std::vector<std::string>> ZipResourceProvider::ListImplementation(const std::string& subPath) {
  if (!IsOpen()) return std::nullopt;
  const std::string prefix = ToLower(subPath);
  std::vector<std::string> found;
  for (const std::string& name : names)
    if (name.starts_with(prefix)) found.push_back(name.substr(prefix.size()));
  return found;
}

}  // namespace Plotvane
