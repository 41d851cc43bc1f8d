#include "Assets.h"

#include <algorithm>
#include <array>
#include <fstream>
#include <sstream>

#include "base/JsonRecords.h"
#include "particles/AtlasData.h"
#include "particles/BundleData.h"

namespace fs = std::filesystem;

namespace Plotvane::Compile {
namespace {

constexpr std::array<std::string_view, 5> Folders{"pictures/", "characters/", "effects/", "sounds/",
                                                  "videos/"};
constexpr std::array<std::string_view, 4> Endings{".webp", ".png", ".ogg", ".mp4"};

bool IsFile(const std::string& text) {
  return std::ranges::any_of(Folders, [&](auto folder) { return text.starts_with(folder); }) ||
         std::ranges::any_of(Endings, [&](auto ending) { return text.ends_with(ending); });
}

std::string Read(const fs::path& file) {
  std::ostringstream text;
  text << std::ifstream(file).rdbuf();
  return text.str();
}

}  // namespace

Assets::Names Assets::FilesOf(const ValueType& type, const void* value) const {
  Names found;
  Visit(type, value, types, CollectInto(found));
  return found;
}

Assets::Names Assets::FilesOf(const RecordType& type, const void* record) const {
  Names found;
  Visit(type, record, types, CollectInto(found));
  return found;
}

Visitor Assets::CollectInto(Names& found) const {
  return {
      .onRecord =
          [this](const RecordType& type, const void* record) {
            const std::string emitter = TextIn(type, record, "emitter");
            if (!emitter.empty()) CheckEmitter(TextIn(type, record, "path"), emitter);
          },
      .onText =
          [this, &found](const std::string& text) {
            if (!IsFile(text)) return;
            if (!fs::is_regular_file(folder / text)) throw Mistake("There is no file \"" + text + "\"");
            found.insert(text);
            if (text.starts_with("characters/")) AddCharacter(text, found);
            if (text.starts_with("effects/")) AddEffect(text, found);
          },
  };
}

/// A character is made of several files that share its name: "ida.json" with "ida.atlas", "ida.png".
void Assets::AddCharacter(const std::string& name, Names& found) const {
  const auto shared = [](const fs::path& file) {
    const std::string whole = file.filename().string();
    return whole.substr(0, whole.find_first_of("._"));
  };
  const fs::path parent = fs::path(name).parent_path();
  for (const auto& entry : fs::directory_iterator(folder / parent)) {
    if (shared(entry.path()) == shared(name)) found.insert((parent / entry.path().filename()).string());
  }
}

/// The picture that an atlas names.
void Assets::AddEffect(const std::string& name, Names& found) const {
  const std::string text = Read(folder / name);
  const auto atlas = ReadJson<Particles::AtlasData>(text);
  if (!atlas || !ReadJson<Particles::BundleData>(text)) throw Mistake(name + " can't be read");
  if (!atlas->meta.image.empty()) found.insert(atlas->meta.image);
}

void Assets::CheckEmitter(const std::string& bundle, const std::string& emitter) const {
  const auto data = ReadJson<Particles::BundleData>(Read(folder / bundle));
  if (data && std::ranges::count(data->emitters, emitter, &Particles::BundleData::Emitter::name) == 0)
    throw Mistake(bundle + " has no emitter \"" + emitter + "\"");
}

}  // namespace Plotvane::Compile
