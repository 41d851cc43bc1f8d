#include <gmock/gmock.h>

#include "platform/ui/CanvasFixture.h"
#include "ui/common/DynamicImage.h"

namespace Plotvane {
namespace {

/// Whether `BuiltInSource` can read a file. Without a value if it hasn't called back before the call
/// returned.
std::optional<bool> CanRead(const std::string& path) {
  std::optional<bool> result;
  DynamicImage::BuiltInSource().LoadData(path, [&](const auto& file) {
    EXPECT_FALSE(result) << "the callback must be called only once";
    result = file.has_value();
  });
  return result;
}

TEST(BuiltInSource, ReadsOnlyFilesInAssetsFolder) {
  EXPECT_EQ(CanRead("icons/back.png"), true);
  for (const char* path : {"", "icons/none.png", "../README.md", "/etc/hostname", "icons"})
    EXPECT_EQ(CanRead(path), false) << path;
}

class DynamicImageTest : public Ui::CanvasTest {
 protected:
  /// Adds an image to the canvas, in a new `parent`.
  DynamicImage& Show(const std::string& path) {
    const auto image = std::make_shared<DynamicImage>(window->GetGraphics());
    image->path = path;
    parent = &canvas->Root().Add(std::make_shared<Ui::Element>());
    parent->Add(image);
    return *image;
  }
  TexturePtr Black() { return window->GetGraphics().BlackTexture(); }

  Ui::Element* parent = nullptr;
};

TEST_F(DynamicImageTest, ReleasesTextureWhileHidden) {
  DynamicImage& image = Show("icons/back.png");
  const std::weak_ptr<Texture> texture = image.GetTexture();
  ASSERT_FALSE(texture.expired());
  EXPECT_NE(image.GetTexture(), Black());

  parent->SetActive(false);
  EXPECT_TRUE(texture.expired());
  EXPECT_EQ(image.GetTexture(), Black());
  image.SetActive(false);
  parent->SetActive(true);
  EXPECT_EQ(image.GetTexture(), Black()) << "the image itself is still hidden";
  image.SetActive(true);
  EXPECT_NE(image.GetTexture(), Black());

  const auto removedImage = image.shared_from_this();
  parent->Remove();
  EXPECT_EQ(image.GetTexture(), Black());
}

TEST_F(DynamicImageTest, IsBlackIfFileIsMissingOrInvalid) {
  EXPECT_EQ(Show("").GetTexture(), Black());
  EXPECT_EQ(Show("layouts/menu.xml").GetTexture(), Black());
}

TEST_F(DynamicImageTest, RejectsSeparateImageForLandscape) {
  layouts.AddElementType("dynamic-image",
                         [&] { return std::make_shared<DynamicImage>(window->GetGraphics()); });
  std::string error;
  EXPECT_TRUE(layouts.ReadText("<dynamic-image path='icons/back.png'/>", "test", error)) << error;
  EXPECT_FALSE(layouts.ReadText("<dynamic-image landscape.path='icons/back.png'/>", "test", error));
  EXPECT_THAT(error, testing::HasSubstr("only sizes and positions"));
}

}  // namespace
}  // namespace Plotvane
