#include "skeletons/dragonbones/DragonbonesLoader.h"

#include <utility>
#include <vector>

#include "base/Log.h"
#include "media/TextureLoader.h"
#include "platform/graphics/ShaderWarmUp.h"
#include "skeletons/SkeletonMesh.h"

namespace Plotvane::Skeletons::Dragonbones {
namespace {

/// Returns the path of the atlas that belongs to a skeleton, such as "hero_tex.json" for "hero_ske.json".
/// Returns an empty string if the skeleton's name has a different form.
std::string DefaultAtlasPath(const std::string& skeletonPath) {
  const std::size_t suffix = skeletonPath.rfind("_ske.json");
  if (suffix == std::string::npos) return {};
  return skeletonPath.substr(0, suffix) + "_tex.json";
}

/// The atlas files of a skeleton. Each refers to an image with some parts of the character.
struct AtlasList {
  std::vector<std::string> paths;
  /// Whether each file contains the full path of its image, instead of a name relative to its own folder.
  bool hasFullImagePaths = false;
};

/// Returns the atlas files that the key lists after the skeleton file. If it lists none, returns the one with
/// the same name as the skeleton. The list is empty if the skeleton's name has an unknown form.
AtlasList FindAtlases(const ResourceKey& key) {
  const bool listsAtlases = key.size() > 1 && !key[1].empty();
  if (listsAtlases) return {.paths = {key.begin() + 1, key.end()}, .hasFullImagePaths = true};
  const std::string atlasPath = key.empty() ? "" : DefaultAtlasPath(key[0]);
  if (atlasPath.empty()) return {};
  return {.paths = {atlasPath}, .hasFullImagePaths = false};
}

/// Returns the folder of a file, with a slash at its end. Returns an empty string if the path has no folder.
std::string FolderOf(std::string path) {
  // Some tools write the full path on the author's disk. The resource path is the part after "Resources/".
  // Other paths that contain "Resources" are shortened in the same way.
  const std::size_t resources = path.rfind("Resources");
  const bool isFullPath = resources != std::string::npos && resources > 0;
  if (isFullPath) path.erase(0, resources + std::string_view("Resources/").size());

  const std::size_t slash = path.rfind('/');
  const bool hasFolder = slash != std::string::npos && slash > 0;
  return hasFolder ? path.substr(0, slash + 1) : "";
}

/// Gets a parsed file from the cache, or loads and parses it on a worker thread. `onDone` receives null if
/// the file is missing or invalid. The cache must exist until `onDone` is called.
template <class File>
void LoadFile(Media& media, KeyedList<std::shared_ptr<const File>>& cache, const std::string& path,
              std::function<void(std::shared_ptr<const File>)> onDone) {
  if (const auto* cached = cache.Get(path)) return onDone(*cached);
  struct Result {
    std::shared_ptr<const File> file;
    std::string error;
  };
  const auto result = std::make_shared<Result>();
  // If `parse` returns false and the cached file is corrupt, `ProcessFile` downloads the file and tries
  // again.
  const auto parse = [result](std::optional<Bytes> bytes) {
    const std::string text = bytes ? ResourceProvider::DecodeText(*bytes) : "";
    if (!text.empty()) result->file = File::Parse(text, result->error);
    return result->file != nullptr;
  };
  media.ProcessFile(media.provider, path, parse, [&cache, result, path, onDone = std::move(onDone)] {
    if (!result->error.empty()) Log::Info("JSON parse exception " + path + ": " + result->error);
    if (result->file) cache.Add(path, result->file);
    onDone(std::move(result->file));
  });
}

/// Loads a skeleton file, then its atlases in parallel, each followed by its texture. Keeps itself alive
/// until it has finished.
class CharacterLoad : public std::enable_shared_from_this<CharacterLoad> {
 public:
  using DoneCallback = std::function<void(std::shared_ptr<const DragonBonesData>)>;

  CharacterLoad(Media& media, std::shared_ptr<ParsedFiles> cache, AtlasList atlasList, DoneCallback onDone)
      : media(media), cache(std::move(cache)), atlasList(std::move(atlasList)), onDone(std::move(onDone)) {}

  /// Calls `onDone` with null if the skeleton file can't be used.
  void Start(const std::string& skeletonPath) {
    LoadFile<ArmatureFile>(media, cache->skeletons, skeletonPath,
                           [self = shared_from_this()](std::shared_ptr<const ArmatureFile> file) {
                             self->skeleton = std::move(file);
                             self->LoadAtlases();
                           });
  }

 private:
  /// Loads the atlas files in parallel.
  void LoadAtlases() {
    if (!skeleton) return onDone(nullptr);
    atlases.resize(atlasList.paths.size());
    pendingAtlases = atlasList.paths.size();
    for (std::size_t i = 0; i < atlasList.paths.size(); ++i) {
      LoadFile<AtlasFile>(media, cache->atlases, atlasList.paths[i],
                          [self = shared_from_this(), i](std::shared_ptr<const AtlasFile> file) {
                            self->LoadTexture(i, std::move(file));
                          });
    }
  }

  /// Loads the image of an atlas.
  void LoadTexture(std::size_t index, std::shared_ptr<const AtlasFile> file) {
    if (!file || !media.graphics) return FinishAtlas();
    const std::string path = atlasList.hasFullImagePaths
                                 ? file->imagePath
                                 : DragonbonesLoader::ImagePath(atlasList.paths[index], file->imagePath);
    TextureLoader::Load(media, path, [self = shared_from_this(), index, file](TexturePtr texture) {
      // If the image is missing, still show the rest of the character.
      if (!texture) texture = self->CreateTransparentTexture();
      if (texture) self->SetAtlas(index, file, texture);
      self->FinishAtlas();
    });
  }

  TexturePtr CreateTransparentTexture() const {
    return media.graphics->CreateTexture({.width = 2, .height = 2, .pixels = Bytes(16)});
  }

  /// Stores an atlas whose texture has been loaded.
  void SetAtlas(std::size_t index, const std::shared_ptr<const AtlasFile>& file, const TexturePtr& texture) {
    texture->SetWrap(WrapMode::Clamp);
    Graphics& graphics = *media.graphics;
    const SkeletonMaterials materials(graphics.FindShader("Skeleton"));
    WarmUpShader(graphics, materials.Find(BlendMode::Normal, /*isPremultiplied=*/false), texture);
    // If the file doesn't specify a valid size, use that of the texture.
    const Vec2 size{file->width < 2 ? static_cast<float>(texture->Width()) : file->width,
                    file->height < 2 ? static_cast<float>(texture->Height()) : file->height};
    atlases[index] = {file, texture, size};
  }

  /// Called once for each atlas, even if the atlas can't be used.
  void FinishAtlas() {
    --pendingAtlases;
    if (pendingAtlases > 0) return;
    std::erase_if(atlases, [](const DragonBonesData::Atlas& atlas) { return !atlas.texture; });
    onDone(std::make_shared<DragonBonesData>(skeleton, atlases));
  }

  Media& media;
  const std::shared_ptr<ParsedFiles> cache;
  const AtlasList atlasList;
  const DoneCallback onDone;

  std::shared_ptr<const ArmatureFile> skeleton;
  /// The atlases in the order of `atlasList`. Atlases that can't be used have no texture.
  std::vector<DragonBonesData::Atlas> atlases;
  std::size_t pendingAtlases = 0;
};

}  // namespace

std::shared_ptr<ParsedFiles> ParsedFileCache::GetFiles(const ResourceProvider& provider) {
  const std::shared_ptr<const void> newSourceId = provider.GetSourceId();
  const bool isSameSource = newSourceId && newSourceId == sourceId;
  if (!files || !isSameSource) files = std::make_shared<ParsedFiles>();
  sourceId = newSourceId;
  return files;
}

std::string DragonbonesLoader::ImagePath(const std::string& atlasPath, const std::string& imageName) {
  std::string path = FolderOf(atlasPath) + imageName;
  // Everything after the last dot counts as the extension, even if the dot is in the name of a folder.
  const std::size_t dot = path.rfind('.');
  const bool hasExtension = dot != std::string::npos && dot > 0;
  if (hasExtension) path.erase(dot);
  return path + ".png";
}

ResourceKey DragonbonesLoader::MakeResourceKey(const std::string& skeletonPath,
                                               const std::vector<std::string>& atlasPaths) {
  ResourceKey key{skeletonPath};
  key.insert(key.end(), atlasPaths.begin(), atlasPaths.end());
  return key;
}

// Loads a skeleton file, its atlas files and their images. The first part of `key` is the path of the
// skeleton file.
void DragonbonesLoader::Load(const ResourceKey& key, std::function<void()> onFinished) {
  AtlasList atlasList = FindAtlases(key);
  if (atlasList.paths.empty()) return onFinished();
  // `onDone` does nothing if this loader has been destroyed in the meantime.
  const auto onDone = WrapWithAliveCheck([this, onFinished = std::move(onFinished)](auto character) {
    value = std::move(character);
    onFinished();
  });
  const std::string skeletonPath = key[0];
  // `load` keeps itself alive until it has finished.
  const auto load =
      std::make_shared<CharacterLoad>(media, cache->GetFiles(media.provider), std::move(atlasList), onDone);
  load->Start(skeletonPath);
}

}  // namespace Plotvane::Skeletons::Dragonbones
