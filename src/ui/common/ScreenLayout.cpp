#include "ui/common/ScreenLayout.h"

#include "base/Assets.h"
#include "platform/ui/Layout.h"
#include "ui/common/DynamicImage.h"

namespace Plotvane {

// Creates the elements of a screen from the file `layouts/NAME.xml`. Returns null and sets `error` if the
// file is missing or invalid.
std::shared_ptr<Ui::Element> LoadScreenLayout(Ui::Canvas& canvas, LocalizedText& texts,
                                              const std::string& name, std::string& error) {
  // Load each image only once, even if the layout uses it several times.
  std::map<std::string, TexturePtr> loadedTextures;
  const auto loadTexture = [&](const std::string& path) {
    const auto [entry, isNew] = loadedTextures.try_emplace(path);
    if (isNew) entry->second = DynamicImage::LoadTexture(canvas.GetGraphics(), path);
    return entry->second;
  };
  Ui::LayoutReader reader(loadTexture);
  reader.AddElementType("dynamic-image",
                        [&] { return std::make_shared<DynamicImage>(canvas.GetGraphics()); });
  error = reader.ReadStyles(AssetPath("layouts/styles.xml"));
  if (!error.empty()) return nullptr;
  auto root = reader.Read(AssetPath("layouts/" + name + ".xml"), error);
  if (root) texts.RegisterTexts(*root);
  return root;
}

}  // namespace Plotvane
