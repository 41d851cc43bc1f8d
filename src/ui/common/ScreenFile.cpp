#include "ui/common/ScreenFile.h"

#include "base/Assets.h"
#include "media/TextureLoader.h"
#include "platform/files/Files.h"
#include "platform/ui/Layout.h"

namespace Plotvane {
namespace {

TexturePtr ReadPicture(Graphics& graphics, const std::string& path) {
  const auto file = Files::Read(AssetPath(path));
  auto image = file ? TextureLoader::Decode(*file) : std::nullopt;
  if (!image) return nullptr;
  image->makeLevels = true;  // small ones are drawn in many sizes
  return graphics.CreateTexture(*image, {.name = path, .wrap = WrapMode::Clamp});
}

}  // namespace

std::shared_ptr<Ui::Element> ReadScreen(Ui::Canvas& canvas, LocalizedText& texts, const std::string& name,
                                        std::string& error) {
  std::map<std::string, TexturePtr> pictures;
  Ui::LayoutReader reader([&](const std::string& path) {
    const auto [known, isNew] = pictures.try_emplace(path);
    if (isNew) known->second = ReadPicture(canvas.GetGraphics(), path);
    return known->second;
  });
  error = reader.ReadStyles(AssetPath("layouts/styles.xml"));
  if (!error.empty()) return nullptr;
  auto root = reader.Read(AssetPath("layouts/" + name + ".xml"), error);
  if (root) texts.RegisterAll(*root);
  return root;
}

}  // namespace Plotvane
