#include "ui/common/DynamicImage.h"

#include "base/Assets.h"
#include "media/TextureLoader.h"
#include "platform/files/Files.h"
#include "platform/ui/Attribute.h"

namespace Plotvane {

void DynamicImage::BuiltInSource::LoadDataImplementation(const std::string& path,
                                                         const BytesCallback& onLoaded) {
  const auto file = Files::ResolveInside(AssetPath(""), path);
  onLoaded(file ? Files::Read(*file) : std::nullopt);
}

TexturePtr DynamicImage::LoadTexture(Graphics& graphics, const std::string& path) {
  std::optional<Image> image;
  // Built-in files are read synchronously: the callback runs before `LoadDataAsByteView` returns.
  BuiltInSource().LoadDataAsByteView(path, [&](std::optional<ByteView> file) {
    if (file) image = TextureLoader::Decode(*file);
  });
  if (!image) return nullptr;
  image->generateMipmaps = true;  // The same image is drawn at many sizes.
  return graphics.CreateTexture(*image, {.name = path, .wrap = WrapMode::Clamp});
}

void DynamicImage::OnVisibilityChanged(bool shown) {
  const TexturePtr texture = shown ? LoadTexture(graphics, path) : nullptr;
  SetTexture(texture ? texture : graphics.BlackTexture());
}

bool DynamicImage::ReadTypeSpecificAttribute(const Ui::Attribute& attribute) {
  if (attribute.name == "path") {
    path = attribute.value;
    return true;
  }
  if (attribute.name == "keep-aspect") {
    fit = attribute.AsBool() ? Fit::Contain : Fit::Stretch;
    return true;
  }
  return ImageView::ReadTypeSpecificAttribute(attribute);
}

}  // namespace Plotvane
