#include "WidgetPage.h"

#include "base/Assets.h"
#include "platform/ui/ListView.h"
#include "platform/ui/Picture.h"
#include "platform/ui/Slider.h"
#include "platform/ui/Text.h"

namespace Plotvane::Ui {

namespace {

constexpr std::size_t ListedLines = 5000;

/// A lamp in the night.
Image MakePicture() {
  constexpr int Side = 64;
  Image image{.width = Side, .height = Side};
  for (int y = 0; y < Side; ++y) {
    for (int x = 0; x < Side; ++x) {
      const float dx = static_cast<float>(x - Side / 2) / Side, dy = static_cast<float>(y - Side / 2) / Side;
      const float light = 1 / (1 + 30 * (dx * dx + dy * dy));
      for (const float part : {0.10f + 0.85f * light, 0.12f + 0.60f * light, 0.25f + 0.25f * light, 1.0f}) {
        image.pixels.push_back(static_cast<std::uint8_t>(part * 255));
      }
    }
  }
  return image;
}

}  // namespace

std::unique_ptr<WidgetPage> WidgetPage::Open(Canvas& canvas, const LayoutReader& layouts,
                                             std::string& error) {
  auto layout = layouts.Read(AssetPath("layouts/widgetpage.xml"), error);
  if (!layout) return nullptr;
  std::unique_ptr<WidgetPage> page(new WidgetPage(canvas.Root().Add(std::move(layout))));
  error = page->Bind(canvas);
  return error.empty() ? std::move(page) : nullptr;
}

std::string WidgetPage::Bind(Canvas& canvas) {
  Picture* picture = nullptr;
  Text* subtitle = nullptr;
  Slider* slider = nullptr;
  ListView* list = nullptr;
  Element* dialog = nullptr;
  Binder binder(root);
  binder.Bind("picture", picture)
      .Bind("subtitle", subtitle)
      .Bind("slider", slider)
      .Bind("list", list)
      .Bind("dialog", dialog)
      .OnClick("primary", [subtitle] { subtitle->SetText("Continue was tapped"); })
      .OnClick("secondary", [dialog] { dialog->SetActive(true); })
      .OnClick("stay", [dialog] { dialog->SetActive(false); })
      .OnClick("leave", [this] { leaves = true; });
  if (!binder.Missing().empty()) return binder.Missing();

  picture->SetTexture(
      canvas.GetGraphics().CreateTexture(MakePicture(), {.name = "lamp", .wrap = WrapMode::Clamp}));
  slider->onChange = [subtitle](float value) {
    subtitle->SetText("Volume " + std::to_string(static_cast<int>(value * 100 + 0.5f)) + " %");
  };
  list->Rebuild(ListedLines, [](Element& row, std::size_t index) {
    row.Find<Text>("number")->SetText(std::to_string(index + 1));
    row.Find<Text>("line")->SetText(index % 3 == 0   ? "The sea was quiet."
                                    : index % 3 == 1 ? "Море молчало."
                                                     : "海は静かだった。");
  });
  canvas.AddBackReceiver(*dialog, [dialog] {
    dialog->SetActive(false);
    return true;
  });
  return {};
}

}  // namespace Plotvane::Ui
