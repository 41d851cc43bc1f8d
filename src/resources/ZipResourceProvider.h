#pragma once

#include <filesystem>
#include <string>
#include <unordered_map>
#include <vector>

#include "resources/ResourceProvider.h"

struct zip;

namespace Plotvane {

/// The files in one zip archive, found without regard to letter case. An archive that can't be read is
/// reported once and then holds nothing.
class ZipResourceProvider final : public ResourceProvider {
 public:
  explicit ZipResourceProvider(const std::filesystem::path& file);
  explicit ZipResourceProvider(Bytes archive);
  ~ZipResourceProvider() override;

  bool IsOpen() const { return archive != nullptr; }

 protected:
  void LoadDataImplementation(const std::string& path, const BytesCallback& onLoaded) override;
  /// Lower-case names: what follows `subPath` in every name that begins with it.
  std::optional<std::vector<std::string>> ListImplementation(const std::string& subPath) override;

 private:
  void IndexEntries();

  Bytes memory;
  ::zip* archive = nullptr;
  std::vector<std::string> names;
  std::unordered_map<std::string, std::uint64_t> entryIndex;
};

}  // namespace Plotvane
