#include "Assets.h"

#include <algorithm>
#include <array>

#include "Characters.h"
#include "Letters.h"
#include "base/JsonRecords.h"
#include "particles/AtlasData.h"
#include "particles/BundleData.h"
#include "platform/files/Files.h"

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

/// A field that names a file, by the beginning of what bears it.
struct FileField {
  std::string_view owner, name;
  Use use;
  /// Without a file it would do nothing.
  bool isNeeded;
};
constexpr std::array FileFields{
    FileField{"Audio.Play", "name", Use::Sound, true},
    FileField{"Scene2D.Video", "path", Use::Film, true},
    FileField{"VideoNode", "path", Use::Film, true},
    FileField{"Image", "path", Use::Picture, false},
    FileField{"Legacy.BreathNode", "heightmap", Use::Picture, true},
    FileField{"SceneTransition.Mask", "maskTexture", Use::Picture, true},
    FileField{"QTE.Rythm", "markImg", Use::Picture, false},
    FileField{"QTE.Rythm", "bkgImg", Use::Picture, false},
    FileField{"", "path", Use::Data, false},
    FileField{"", "atlasPath", Use::Data, false},
};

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
          [this, &found](const RecordType& type, const void* record) {
            const std::string owner(NameOf(type));
            for (const FileField& field : FileFields) {
              if (!owner.starts_with(field.owner) || !type.Find(field.name)) continue;
              const std::string file = TextIn(type, record, field.name);
              if (file.empty() && field.isNeeded)
                throw Mistake("Which file? Write: " + owner + " " + std::string(field.name) + "=FILE");
              if (file.empty()) continue;
              const Names& files = FilesOf(file, field.use);
              found.insert(files.begin(), files.end());
            }
            const std::string emitter = TextIn(type, record, "emitter");
            if (!emitter.empty()) CheckEmitter(TextIn(type, record, "path"), emitter);
          },
      .onText =
          [this, &found](const std::string& text) {
            if (!IsFile(text)) return;
            const Names& files = FilesOf(text, UsualUse(text));
            found.insert(files.begin(), files.end());
          },
  };
}

const Assets::Names& Assets::FilesOf(const std::string& name, Use use) const {
  if (const auto before = known.find({name, use}); before != known.end()) return before->second;
  // It gets the same name in the folders of the finished story.
  if (Files::ResolveInside(folder, name) != folder / name || !fs::is_regular_file(FileAt(folder, name)))
    throw Mistake("There is no file \"" + name + "\"");
  Names files{name};
  if (name.starts_with("characters/")) files.merge(CharacterFiles(name));
  if (name.starts_with("effects/")) files.merge(EffectFiles(name));
  for (const std::string& file : files) {
    if (!fs::is_regular_file(FileAt(folder, file)))
      throw Mistake(name + " needs the picture \"" + file + "\", which isn't there");
    CheckMedia(FileAt(folder, file), file, file == name ? use : UsualUse(file));
  }
  return known[{name, use}] = files;
}

/// A character is made of several files that share its name: "ida.json" with "ida.atlas", "ida.png".
Assets::Names Assets::CharacterFiles(const std::string& name) const {
  const auto shared = [](const fs::path& file) {
    const std::string whole = Plain(file.filename().string());
    return whole.substr(0, whole.find_first_of("._"));
  };
  const fs::path parent = fs::path(name).parent_path();
  Names files;
  for (const auto& entry : fs::directory_iterator(folder / parent)) {
    if (shared(entry.path()) == shared(name))
      files.insert(Plain((parent / entry.path().filename()).string()));
  }
  for (const std::string& file : Names(files)) files.merge(PicturesOfCharacter(folder, file));
  return files;
}

/// The picture that an atlas names.
Assets::Names Assets::EffectFiles(const std::string& name) const {
  const std::string text = ReadText(folder, name);
  const auto atlas = ReadJson<Particles::AtlasData>(text);
  if (!atlas || !ReadJson<Particles::BundleData>(text)) throw Mistake(name + " can't be read");
  return atlas->meta.image.empty() ? Names() : Names{atlas->meta.image};
}

void Assets::CheckEmitter(const std::string& bundle, const std::string& emitter) const {
  const auto data = ReadJson<Particles::BundleData>(ReadText(folder, bundle));
  if (!data || std::ranges::count(data->emitters, emitter, &Particles::BundleData::Emitter::name) == 0)
    throw Mistake(bundle + " has no emitter \"" + emitter + "\"");
}

}  // namespace Plotvane::Compile
