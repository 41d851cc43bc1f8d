#include "media/TextureLoader.h"

#include <algorithm>
#include <utility>

#include "media/PictureReaders.h"

namespace Plotvane {
namespace {

/// The texture scaled to exactly this size.
TexturePtr Resize(Graphics& graphics, const TexturePtr& texture, int width, int height) {
  const RenderTargetPtr target = graphics.TakeTarget(width, height);
  if (!target) return nullptr;
  graphics.Blit(texture, target);
  Image smaller = graphics.ReadPixels(*target);
  smaller.makeLevels = true;
  return graphics.CreateTexture(smaller, {.name = texture->name});
}

TexturePtr ApplySizeHook(Media& media, const TexturePtr& texture) {
  if (!texture || !media.sizeHook) return texture;
  int width = texture->Width(), height = texture->Height();
  media.sizeHook(texture->name, width, height);
  width = std::max(1, width);
  height = std::max(1, height);
  if (width >= texture->Width() && height >= texture->Height()) return texture;
  return Resize(*media.graphics, texture, width, height);
}

}  // namespace

std::optional<Image> TextureLoader::Decode(ByteView file) {
  if (file.size() < 16) return std::nullopt;
  // The first that knows the file decides; TGA has no mark of its own and comes last.
  if (JpegReader::IsJpeg(file)) return JpegReader::Decode(file);
  if (PngReader::IsPng(file)) return PngReader::Decode(file);
  if (WebpReader::IsWebp(file)) return WebpReader::Decode(file);
  if (HeicReader::IsHeic(file)) return HeicReader::Decode(file);
  if (KtxReader::IsKtx(file)) return KtxReader::Decode(file);
  if (DdsReader::IsDds(file)) return DdsReader::Decode(file);
  if (BmpReader::IsBmp(file)) return BmpReader::Decode(file);
  if (TgaReader::IsTga(file)) return TgaReader::Decode(file);
  return std::nullopt;
}

void TextureLoader::Load(Media& media, const std::string& path, Callback onLoaded,
                         ResourceProvider& provider) {
  // Filled beside the main thread, taken over on it.
  struct Result {
    std::optional<Image> image;
    std::optional<TexturePtr> texture;
  };
  const auto result = std::make_shared<Result>();
  const auto decode = [result, path, graphics = media.graphics](std::optional<Bytes> file) {
    if (file && graphics) result->image = Decode(*file);
    if (!result->image) return;
    result->texture = graphics->CreateTextureAside(*result->image, {.name = path});
    if (result->texture) result->image.reset();
  };
  media.WorkOnFile(provider, path, decode, [&media, path, onLoaded = std::move(onLoaded), result] {
    if (result->texture) return onLoaded(ApplySizeHook(media, std::exchange(*result->texture, nullptr)));
    if (!result->image) return onLoaded(nullptr);
    media.RunSoon([&media, path, onLoaded, result] {
      onLoaded(ApplySizeHook(media, media.graphics->CreateTexture(*result->image, {.name = path})));
    });
  });
}

void TextureLoader::Load(Media& media, const std::string& path, Callback onLoaded) {
  Load(media, path, std::move(onLoaded), media.provider);
}

void TextureLoader::Load(const KeyParts& keyParts, std::function<void()> onLoaded) {
  Load(media, keyParts.front(),
       [this, alive = std::weak_ptr(alive), onLoaded = std::move(onLoaded)](TexturePtr texture) {
         if (alive.expired()) return;
         value = std::move(texture);
         onLoaded();
       });
}

}  // namespace Plotvane
