#include "StoryFiles.h"

#include <algorithm>

#include <pugixml.hpp>

#include "platform/files/Files.h"
#include "storage/BinarySerializer.h"
#include "story/StoryRecords.h"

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

const StoryFiles::File* StoryFiles::FindByHash(std::string_view hash) const {
  const auto found = std::ranges::find(files, hash, &File::hash);
  return found == files.end() ? nullptr : &*found;
}

std::optional<Drama::DramaData> StoryFiles::ReadStory(const File& manifest) const {
  pugi::xml_document document;
  document.load_file(manifest.path.c_str());
  const pugi::xml_node root = document.child("manifest");
  const std::string_view name = root.attribute("data").value();
  const pugi::xml_node asset =
      root.find_node([&](const pugi::xml_node& node) { return node.attribute("path").value() == name; });
  const File* const file = FindByHash(asset.attribute("hash").value());
  const auto bytes = file ? Files::Read(file->path) : std::nullopt;
  if (!bytes) return {};
  RecordTypes types;
  RegisterStoryRecords(types);
  return BinarySerializer(types).Deserialize<Drama::DramaData>(*bytes);
}

Records::ResourceFileEntry StoryFiles::Describe(const File& file) const {
  return {.url = url + "/" + file.name, .hash = file.hash, .key = key, .sizeKb = file.sizeKb};
}

}  // namespace Plotvane::Demo
