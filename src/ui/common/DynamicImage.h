#pragma once

#include <string>

#include "platform/graphics/Graphics.h"
#include "platform/ui/ImageView.h"
#include "resources/ResourceProvider.h"

namespace Plotvane {

/// An image that ships with the application and is in memory only while it is shown. For large images on
/// screens that are rarely open. Black if the file is missing or damaged.
class DynamicImage : public Ui::ImageView {
 public:
  /// Reads files that ship with the application, by their paths below `assets/`. Calls back immediately.
  class BuiltInSource : public ResourceProvider {
   protected:
    void LoadDataImplementation(const std::string& path, const BytesCallback& onLoaded) override;
  };

  explicit DynamicImage(Graphics& graphics) : graphics(graphics) {}

  /// File below `assets/`. A new path takes effect the next time the image is shown.
  std::string path;

  /// Loads an image that ships with the application. Returns null if it is missing or damaged.
  static TexturePtr LoadTexture(Graphics& graphics, const std::string& path);

  void OnVisibilityChanged(bool shown) override;
  bool ReadAttribute(const Ui::Attribute& attribute) override;

 protected:
  std::shared_ptr<Element> Clone() const override { return std::make_shared<DynamicImage>(*this); }

 private:
  Graphics& graphics;
};

}  // namespace Plotvane
