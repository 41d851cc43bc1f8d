#pragma once

#include <filesystem>
#include <string>
#include <unordered_map>
#include <vector>

#include "resources/ResourceProvider.h"

struct zip;

namespace Plotvane {

/// Reads files from a zip archive. Paths aren't case-sensitive. If the archive can't be opened, this is
/// logged once, and no file can be loaded.
class ZipResourceProvider final : public ResourceProvider {
 public:
  explicit ZipResourceProvider(const std::filesystem::path& file);
  explicit ZipResourceProvider(Bytes archive);
  ~ZipResourceProvider() override;

  bool IsOpen() const { return archive != nullptr; }

 protected:
  void LoadDataImplementation(const std::string& path, const BytesCallback& onLoaded) override;
  /// Returns the files whose paths begin with `subPath`, without that prefix. `subPath` needn't be a whole
  /// folder name.
  std::optional<std::vector<std::string>> ListImplementation(const std::string& subPath) override;

 private:
  void IndexFiles();

  /// The archive's bytes, if it isn't read from a file.
  Bytes memory;
  ::zip* archive = nullptr;
  /// Lower-case paths in the order of the archive.
  std::vector<std::string> paths;
  /// The index of each file in the archive, by lower-case path.
  std::unordered_map<std::string, std::uint64_t> indices;
};

}  // namespace Plotvane
