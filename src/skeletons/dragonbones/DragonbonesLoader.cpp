#include "skeletons/dragonbones/DragonbonesLoader.h"

#include <utility>
#include <vector>

#include "base/Log.h"
#include "media/TextureLoader.h"
#include "platform/graphics/ShaderWarmUp.h"
#include "skeletons/SkeletonMesh.h"

namespace Plotvane::Skeletons::Dragonbones {
namespace {

constexpr std::string_view SkeletonEnding = "_ske.json", AtlasEnding = "_tex.json";

/// Reads a file beside the main thread, unless it was read lately. `done` gets null for one that can't be
/// used.
template <class File>
void ReadFile(Media& media, KeyedList<std::shared_ptr<const File>> ParsedFiles::*list,
              const std::shared_ptr<ParsedFiles>& files, const std::string& path,
              std::function<void(std::shared_ptr<const File>)> done) {
  if (const auto* known = ((*files).*list).Get(path)) return done(*known);
  struct Result {
    std::shared_ptr<const File> file;
    std::string error;
  };
  const auto result = std::make_shared<Result>();
  const auto read = [result](std::optional<Bytes> bytes) {
    const std::string text = bytes ? ResourceProvider::DecodeText(*bytes) : "";
    if (!text.empty()) result->file = File::Read(text, result->error);
    return result->file != nullptr;
  };
  media.ProcessFile(media.provider, path, read, [=, done = std::move(done)] {
    if (!result->error.empty()) Log::Info("JSON parse exception " + path + ": " + result->error);
    if (result->file) ((*files).*list).Add(path, result->file);
    done(std::move(result->file));
  });
}

/// One character on its way.
struct Loading {
  Media& media;
  std::shared_ptr<ParsedFiles> files;
  std::vector<std::string> atlasPaths;
  /// Whether the atlases were named, and so name their pictures in full.
  bool isNamed;
  std::function<void(std::shared_ptr<const DragonBonesData>)> done;

  std::shared_ptr<const ArmatureFile> skeleton;
  /// In the order of their paths; without a picture when one can't be used.
  std::vector<DragonBonesData::Atlas> atlases;
  std::size_t left = 0;
};

void FinishAtlas(Loading& loading) {
  if (--loading.left > 0) return;
  std::erase_if(loading.atlases, [](const auto& atlas) { return !atlas.texture; });
  loading.done(std::make_shared<DragonBonesData>(loading.skeleton, loading.atlases));
}

void LoadAtlas(const std::shared_ptr<Loading>& loading, std::size_t number,
               std::shared_ptr<const AtlasFile> atlas) {
  if (!atlas || !loading->media.graphics) return FinishAtlas(*loading);
  const std::string path = loading->isNamed
                               ? atlas->imagePath
                               : DragonbonesLoader::ImagePath(loading->atlasPaths[number], atlas->imagePath);
  TextureLoader::Load(loading->media, path, [loading, number, atlas](TexturePtr texture) {
    // The rest of the character is shown all the same.
    if (!texture)
      texture = loading->media.graphics->CreateTexture({.width = 2, .height = 2, .pixels = Bytes(16)});
    if (texture) {
      texture->SetWrap(WrapMode::Clamp);
      Graphics& graphics = *loading->media.graphics;
      WarmUpShader(graphics,
                   SkeletonMaterials(graphics.FindShader("Skeleton")).Find(BlendMode::Normal, false),
                   texture);
      const auto size = [](float told, int real) { return told < 2 ? static_cast<float>(real) : told; };
      loading->atlases[number] = {
          atlas, texture, {size(atlas->width, texture->Width()), size(atlas->height, texture->Height())}};
    }
    FinishAtlas(*loading);
  });
}

void LoadAtlases(const std::shared_ptr<Loading>& loading, std::shared_ptr<const ArmatureFile> skeleton) {
  if (!skeleton) return loading->done(nullptr);
  loading->skeleton = std::move(skeleton);
  loading->left = loading->atlasPaths.size();
  loading->atlases.resize(loading->left);
  for (std::size_t i = 0; i < loading->atlasPaths.size(); ++i) {
    ReadFile<AtlasFile>(loading->media, &ParsedFiles::atlases, loading->files, loading->atlasPaths[i],
                        [loading, i](auto atlas) { LoadAtlas(loading, i, std::move(atlas)); });
  }
}

}  // namespace

std::shared_ptr<ParsedFiles> ParsedFileCache::Files(const ResourceProvider& provider) {
  const std::shared_ptr<const void> before = std::exchange(origin, provider.Origin());
  if (!files || !origin || origin != before) files = std::make_shared<ParsedFiles>();
  return files;
}

std::string DragonbonesLoader::ImagePath(const std::string& atlasPath, const std::string& imageName) {
  constexpr std::string_view root = "Resources/";
  const auto isInside = [](std::size_t place) { return place != std::string::npos && place > 0; };
  std::string path = atlasPath;
  // Some tools write paths as they were on the disk of those who made the character.
  const std::size_t resources = path.rfind("Resources");
  if (isInside(resources)) path.erase(0, resources + root.size());
  const std::size_t slash = path.rfind('/');
  path = (isInside(slash) ? path.substr(0, slash + 1) : "") + imageName;
  const std::size_t dot = path.rfind('.');
  if (isInside(dot)) path.erase(dot);
  return path + ".png";
}

KeyParts DragonbonesLoader::Key(const std::string& path, const std::vector<std::string>& atlasPaths) {
  KeyParts key{path};
  key.insert(key.end(), atlasPaths.begin(), atlasPaths.end());
  return key;
}

void DragonbonesLoader::Load(const KeyParts& keyParts, std::function<void()> onLoaded) {
  const std::string path = keyParts.empty() ? "" : keyParts.front();
  std::vector<std::string> atlasPaths(keyParts.begin() + !keyParts.empty(), keyParts.end());
  const bool isNamed = !atlasPaths.empty() && !atlasPaths.front().empty();
  if (!isNamed) {
    const std::size_t ending = path.rfind(SkeletonEnding);
    if (ending == std::string::npos) return onLoaded();
    atlasPaths = {path.substr(0, ending) + std::string(AtlasEnding)};
  }

  const auto done = IfAlive([this, onLoaded = std::move(onLoaded)](auto data) {
    value = std::move(data);
    onLoaded();
  });
  const auto loading = std::make_shared<Loading>(Loading{.media = media,
                                                         .files = shelf->Files(media.provider),
                                                         .atlasPaths = std::move(atlasPaths),
                                                         .isNamed = isNamed,
                                                         .done = done});
  ReadFile<ArmatureFile>(media, &ParsedFiles::skeletons, loading->files, path,
                         [loading](auto skeleton) { LoadAtlases(loading, std::move(skeleton)); });
}

}  // namespace Plotvane::Skeletons::Dragonbones
