#include <gmock/gmock.h>

#include "platform/ui/CanvasTest.h"
#include "ui/common/DynamicImage.h"

namespace Plotvane {
namespace {

/// Whether the program has the file, which is told before the call returns.
std::optional<bool> Has(const std::string& path) {
  std::optional<bool> answer;
  DynamicImage::BuiltInSource().LoadData(path, [&](const auto& file) {
    EXPECT_FALSE(answer) << "it answers twice";
    answer = file.has_value();
  });
  return answer;
}

TEST(BuiltInSource, HasTheProgramsOwnFilesOnly) {
  EXPECT_EQ(Has("icons/back.png"), true);
  for (const char* path : {"", "icons/none.png", "../README.md", "/etc/hostname", "icons"})
    EXPECT_EQ(Has(path), false) << path;
}

class DynamicImageTest : public Ui::CanvasTest {
 protected:
  DynamicImage& Show(const std::string& path) {
    const auto image = std::make_shared<DynamicImage>(window->GetGraphics());
    image->path = path;
    parent = &canvas->Root().Add(std::make_shared<Ui::Element>());
    parent->Add(image);
    return *image;
  }
  TexturePtr Black() { return window->GetGraphics().Black(); }

  Ui::Element* parent = nullptr;
};

TEST_F(DynamicImageTest, HoldsItsPictureOnlyWhileItIsInSight) {
  DynamicImage& image = Show("icons/back.png");
  const std::weak_ptr<Texture> first = image.GetTexture();
  ASSERT_FALSE(first.expired());
  EXPECT_NE(image.GetTexture(), Black());

  parent->SetActive(false);
  EXPECT_TRUE(first.expired());
  EXPECT_EQ(image.GetTexture(), Black());
  image.SetActive(false);
  parent->SetActive(true);
  EXPECT_EQ(image.GetTexture(), Black()) << "it is still hidden itself";
  image.SetActive(true);
  EXPECT_NE(image.GetTexture(), Black());

  const auto kept = image.shared_from_this();
  parent->Remove();
  EXPECT_EQ(image.GetTexture(), Black());
}

TEST_F(DynamicImageTest, IsBlackWithoutAPicture) {
  EXPECT_EQ(Show("").GetTexture(), Black());
  EXPECT_EQ(Show("layouts/menu.xml").GetTexture(), Black());
}

}  // namespace
}  // namespace Plotvane
