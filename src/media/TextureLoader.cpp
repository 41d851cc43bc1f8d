#include "media/TextureLoader.h"

#include <algorithm>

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
  const auto image = std::make_shared<Image>();
  const auto decode = [image](std::optional<Bytes> file) {
    if (file) *image = Decode(*file).value_or(Image{});
  };
  media.WorkOnFile(provider, path, decode, [&media, path, onLoaded = std::move(onLoaded), image] {
    if (image->pixels.empty() || !media.graphics) return onLoaded(nullptr);
    media.RunSoon([&media, path, onLoaded, image] {
      onLoaded(ApplySizeHook(media, media.graphics->CreateTexture(*image, {.name = path})));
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
