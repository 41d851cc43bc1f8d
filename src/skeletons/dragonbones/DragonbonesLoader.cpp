#include "skeletons/dragonbones/DragonbonesLoader.h"

#include <utility>
#include <vector>

#include "base/Log.h"
#include "media/TextureLoader.h"
#include "platform/graphics/ShaderWarmUp.h"
#include "skeletons/SkeletonMesh.h"

namespace Plotvane::Skeletons::Dragonbones {
namespace {

constexpr std::string_view SkeletonSuffix = "_ske.json", AtlasSuffix = "_tex.json";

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
  const auto parse = [result](std::optional<Bytes> bytes) {
    const std::string text = bytes ? ResourceProvider::DecodeText(*bytes) : "";
    if (!text.empty()) result->file = File::Read(text, result->error);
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

  /// `hasImagePaths`: whether the atlases contain full paths of their images, instead of names relative to
  /// their own folder.
  CharacterLoad(Media& media, std::shared_ptr<ParsedFiles> cache, std::vector<std::string> atlasPaths,
                bool hasImagePaths, DoneCallback onDone)
      : media(media),
        cache(std::move(cache)),
        atlasPaths(std::move(atlasPaths)),
        hasImagePaths(hasImagePaths),
        onDone(std::move(onDone)) {}

  /// Calls `onDone` with null if the skeleton file can't be used.
  void Start(const std::string& skeletonPath) {
    LoadFile<ArmatureFile>(media, cache->skeletons, skeletonPath,
                           [self = shared_from_this()](std::shared_ptr<const ArmatureFile> file) {
                             self->skeleton = std::move(file);
                             self->LoadAtlases();
                           });
  }

 private:
  void LoadAtlases() {
    if (!skeleton) return onDone(nullptr);
    atlases.resize(atlasPaths.size());
    pendingAtlases = atlasPaths.size();
    for (std::size_t i = 0; i < atlasPaths.size(); ++i) {
      LoadFile<AtlasFile>(media, cache->atlases, atlasPaths[i],
                          [self = shared_from_this(), i](std::shared_ptr<const AtlasFile> file) {
                            self->LoadTexture(i, std::move(file));
                          });
    }
  }

  void LoadTexture(std::size_t index, std::shared_ptr<const AtlasFile> file) {
    if (!file || !media.graphics) return FinishAtlas();
    const std::string path =
        hasImagePaths ? file->imagePath : DragonbonesLoader::ImagePath(atlasPaths[index], file->imagePath);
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
  const std::vector<std::string> atlasPaths;
  const bool hasImagePaths;
  const DoneCallback onDone;

  std::shared_ptr<const ArmatureFile> skeleton;
  /// In the order of `atlasPaths`. Atlases that can't be used have no texture.
  std::vector<DragonBonesData::Atlas> atlases;
  std::size_t pendingAtlases = 0;
};

}  // namespace

std::shared_ptr<ParsedFiles> ParsedFileCache::GetFiles(const ResourceProvider& provider) {
  const std::shared_ptr<const void> previousOrigin = std::exchange(origin, provider.Origin());
  const bool isSameOrigin = origin && origin == previousOrigin;
  if (!files || !isSameOrigin) files = std::make_shared<ParsedFiles>();
  return files;
}

// Returns the path of an atlas's image: in the folder of the atlas, with the extension ".png".
std::string DragonbonesLoader::ImagePath(const std::string& atlasPath, const std::string& imageName) {
  const auto isFoundAfterStart = [](std::size_t position) {
    return position != std::string::npos && position > 0;
  };
  std::string folder = atlasPath;
  // Some tools write the full path on the author's disk. The resource path is the part after "Resources/".
  const std::size_t resources = folder.rfind("Resources");
  if (isFoundAfterStart(resources)) folder.erase(0, resources + std::string_view("Resources/").size());
  const std::size_t slash = folder.rfind('/');
  folder.erase(isFoundAfterStart(slash) ? slash + 1 : 0);

  std::string path = folder + imageName;
  // Replace the extension by ".png". If the image name has no extension, this cuts off the path at the last
  // dot in a folder's name.
  const std::size_t extension = path.rfind('.');
  if (isFoundAfterStart(extension)) path.erase(extension);
  return path + ".png";
}

KeyParts DragonbonesLoader::Key(const std::string& path, const std::vector<std::string>& atlasPaths) {
  KeyParts key{path};
  key.insert(key.end(), atlasPaths.begin(), atlasPaths.end());
  return key;
}

// `keyParts`: the path of the skeleton, then those of its atlases. Without atlas paths, derives one from the
// path of the skeleton.
void DragonbonesLoader::Load(const KeyParts& keyParts, std::function<void()> onLoaded) {
  const std::string path = keyParts.empty() ? "" : keyParts[0];
  const bool hasAtlasPaths = keyParts.size() > 1 && !keyParts[1].empty();
  std::vector<std::string> atlasPaths;
  if (hasAtlasPaths) {
    atlasPaths.assign(keyParts.begin() + 1, keyParts.end());
  } else {
    const std::size_t suffix = path.rfind(SkeletonSuffix);
    if (suffix == std::string::npos) return onLoaded();
    atlasPaths.push_back(path.substr(0, suffix) + std::string(AtlasSuffix));
  }

  const auto onDone = IfAlive([this, onLoaded = std::move(onLoaded)](auto data) {
    value = std::move(data);
    onLoaded();
  });
  const auto load = std::make_shared<CharacterLoad>(media, cache->GetFiles(media.provider),
                                                    std::move(atlasPaths), hasAtlasPaths, onDone);
  load->Start(path);
}

}  // namespace Plotvane::Skeletons::Dragonbones
