#pragma once

#include <string>

#include "platform/graphics/Graphics.h"
#include "platform/ui/ImageView.h"
#include "resources/ResourceProvider.h"

namespace Plotvane {

/// A built-in image that is in memory only while it is shown. This saves memory for large images on screens
/// that are rarely open. If the file is missing or corrupt, the element is black.
class DynamicImage : public Ui::ImageView {
 public:
  /// Reads built-in files by their paths below `assets/`. Calls `onLoaded` synchronously.
  class BuiltInSource : public ResourceProvider {
   protected:
    void LoadDataImplementation(const std::string& path, const BytesCallback& onLoaded) override;
  };

  explicit DynamicImage(Graphics& graphics) : graphics(graphics) {}

  /// Path of the image file below `assets/`. A new path takes effect the next time the image is shown.
  std::string path;

  /// Loads a built-in image. Returns null if the file is missing or corrupt.
  static TexturePtr LoadTexture(Graphics& graphics, const std::string& path);

  void OnVisibilityChanged(bool shown) override;
  bool ReadTypeSpecificAttribute(const Ui::Attribute& attribute) override;

 protected:
  std::shared_ptr<Element> CloneWithoutChildren() const override {
    return std::make_shared<DynamicImage>(*this);
  }

 private:
  Graphics& graphics;
};

}  // namespace Plotvane
