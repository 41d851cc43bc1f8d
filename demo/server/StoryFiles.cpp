#include "StoryFiles.h"

#include <algorithm>

#include "platform/files/Files.h"

namespace Plotvane::Demo {

void StoryFiles::Add(const std::filesystem::path& folder) {
  for (const std::filesystem::path& path :
       Files::ListRecursively(folder).value_or(std::vector<std::filesystem::path>())) {
    const Bytes bytes = Files::Read(path).value_or(Bytes());
    files.push_back({path, path.lexically_relative(folder).generic_string(), Md5Hex(bytes),
                     static_cast<std::int32_t>((bytes.size() + 1023) / 1024)});
  }
}

const StoryFiles::File* StoryFiles::FindByName(std::string_view name) const {
  const auto found =
      std::find_if(files.begin(), files.end(), [&](const File& file) { return file.name == name; });
  return found == files.end() ? nullptr : &*found;
}

Records::ResourceFileEntry StoryFiles::Describe(const File& file) const {
  return {.url = url + "/" + file.name, .hash = file.hash, .key = key, .sizeKb = file.sizeKb};
}

}  // namespace Plotvane::Demo
