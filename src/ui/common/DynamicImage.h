#pragma once

#include <string>

#include "platform/graphics/Graphics.h"
#include "platform/ui/ImageView.h"
#include "resources/ResourceProvider.h"

namespace Plotvane {

/// A picture of the program's own that takes memory only while it is shown: for large ones on screens that
/// are rarely open. One that is missing or damaged is black.
class DynamicImage : public Ui::ImageView {
 public:
  /// The files that ship with the program, by their paths below `assets/`. Answers within the call.
  class BuiltInSource : public ResourceProvider {
   protected:
    void LoadDataImplementation(const std::string& path, const BytesCallback& onLoaded) override;
  };

  explicit DynamicImage(Graphics& graphics) : graphics(graphics) {}

  /// Counts from the next time that it is shown.
  std::string path;

  /// Loads an image that ships with the application. Returns null if it is missing or damaged.
  static TexturePtr LoadTexture(Graphics& graphics, const std::string& path);

  void OnShown(bool shown) override;
  bool ReadAttribute(const Ui::Attribute& attribute) override;

 protected:
  std::shared_ptr<Element> NewCopy() const override { return std::make_shared<DynamicImage>(*this); }

 private:
  Graphics& graphics;
};

}  // namespace Plotvane
