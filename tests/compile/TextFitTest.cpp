#include "compile/TextFit.h"
#include "platform/text/DefaultFont.h"
#include "platform/ui/CanvasFixture.h"
#include "ui/game/GameUIView.h"

namespace Plotvane {
namespace {

struct TextFitTest : Ui::CanvasTest {
  /// Returns the height of the text that players can only see by scrolling.
  float MeasureHiddenHeight(const std::string& text, const std::vector<std::string>& options) {
    view->TextBox().SetVisible(true);
    view->TextBox().SetText(text);
    view->Questions().Clear();
    for (const std::string& option : options) view->Questions().AddChoice(option, 0, [] {});
    view->Questions().SetVisible(!options.empty());
    canvas->LayOutNow();
    return view->Root().Find<Ui::ScrollView>("textView")->MaxOffset();
  }

  LocalizedText texts;
  std::unique_ptr<GameUIView> view;
};

TEST_F(TextFitTest, EstimatedLineCountMatchesGameLayout) {
  std::string error;
  view = GameUIView::Create(*canvas, texts, error);
  ASSERT_TRUE(view) << error;
  const auto font = LoadDefaultFont(error);
  const std::string longOption = "Nothing. My hands are enough, and the boat is too small for two";
  for (const bool isLandscape : {false, true}) {
    for (const bool isJapanese : {false, true}) {
      canvas->SetSize(isLandscape ? 1280 : 720, isLandscape ? 720 : 1280);
      view->SetJapaneseMode(isJapanese);
      for (const std::size_t optionCount : {0, 1, 3, 4}) {
        SCOPED_TRACE(testing::Message() << "landscape: " << isLandscape << ", Japanese: " << isJapanese
                                        << ", options: " << optionCount);
        const std::vector<std::string> options(optionCount, longOption);
        // Find the first text that has to scroll, and compare the estimate for it.
        std::string text;
        while (MeasureHiddenHeight(text, options) <= 0) text += isJapanese ? "海は静かだ。" : "all the way ";
        const Compile::TextFit fit = Compile::EstimateTextFit(
            text, options, {.font = *font, .isLandscape = isLandscape, .isJapanese = isJapanese});
        EXPECT_EQ(fit.lines, fit.visibleLines + 1);
      }
    }
  }
}

}  // namespace
}  // namespace Plotvane
