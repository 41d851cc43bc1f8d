#include "ui/game/QuestionUI.h"

#include "platform/ui/Text.h"
#include "ui/common/NonBreakingText.h"

namespace Plotvane {
namespace {

constexpr int JapaneseCharsPerLine = 18;

}  // namespace

QuestionUI::QuestionUI(Ui::Element& root, std::string& missing) : root(root) {
  missing += Ui::Binder(root)
                 .Bind("choicesView", view)
                 .Bind("choices", content)
                 .Bind("choice", choice)
                 .Bind("premiumChoice", premiumChoice)
                 .Missing();
  if (!missing.empty()) return;
  choice->SetActive(false);
  premiumChoice->SetActive(false);
  SetVisible(false);
}

void QuestionUI::AddChoice(const std::string& text, int price, std::function<void()> onClick) {
  std::string label = text;
  if (japaneseMode) {
    label = NonBreakingText::WrapJapanese(text, JapaneseCharsPerLine);
  }
  Ui::Element& added = content->Add((price >= 1 ? premiumChoice : choice)->Copy());
  if (auto* button = added.FindKind<Ui::Button>()) button->onClick = std::move(onClick);
  if (auto* textElement = added.Find<Ui::Text>("choiceText")) textElement->SetText(label);
  if (auto* priceText = added.Find<Ui::Text>("priceText")) priceText->SetText(std::to_string(price));
  added.SetActive(true);
}

void QuestionUI::Clear() {
  content->RemoveChildren();
  view->ScrollTo(0);
  SetVisible(false);
}

void QuestionUI::SetVisible(bool visible) {
  root.SetActive(visible);
}

}  // namespace Plotvane
