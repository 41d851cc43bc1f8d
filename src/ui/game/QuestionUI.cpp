#include "ui/game/QuestionUI.h"

#include <utility>

#include "platform/ui/Canvas.h"
#include "platform/ui/Text.h"
#include "ui/common/NonBreakingText.h"

namespace Plotvane {
namespace {

constexpr int JapaneseCharsPerLine = 18, JapaneseCharsBesidePrice = 13;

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
  root.onFrame = [this](float) {
    if (closing.expired() || this->root.GetCanvas()->IsPointerDown()) return;
    if (std::exchange(closing, {}).lock() == opened.lock()) ClosePrice();
  };
}

void QuestionUI::AddChoice(const std::string& text, int price, std::function<void()> onClick) {
  const bool isPaid = price >= 1;
  Ui::Element& added = content->Add((isPaid ? premiumChoice : choice)->Copy());
  SetLabel(added, text, JapaneseCharsPerLine);
  if (isPaid) {
    for (const char* name : {"priceText", "payText"})
      added.Find<Ui::Text>(name)->SetText(std::to_string(price));
    added.Find<Ui::Button>("pay")->onClick = std::move(onClick);
    added.Find<Ui::Button>("answer")->onClick = [this, &added, text] {
      const bool wasOpen = opened.lock().get() == &added;
      ClosePrice();
      if (!wasOpen) OpenPrice(added, text);
    };
  } else {
    added.FindByType<Ui::Button>()->onClick = std::move(onClick);
  }
  added.SetActive(true);
}

void QuestionUI::SetLabel(Ui::Element& option, const std::string& text, int japaneseCharsPerLine) const {
  option.Find<Ui::Text>("choiceText")
      ->SetText(japaneseMode ? NonBreakingText::WrapJapanese(text, japaneseCharsPerLine) : text);
}

void QuestionUI::OpenPrice(Ui::Element& option, const std::string& text) {
  opened = option.weak_from_this();
  openedText = text;
  SetLabel(option, text, JapaneseCharsBesidePrice);
  const auto& answer = *option.Find<Ui::Button>("answer");
  const bool isTappedAtRight = answer.TapPosition().x > answer.Area().Center().x;
  Ui::Element& pay = option.Add(option.Find("pay")->shared_from_this(), isTappedAtRight ? 0 : 1);
  pay.SetActive(true);
  option.Find("price")->SetActive(false);
  // Beside the price its text may need another line, for which a full list has to move.
  root.GetCanvas()->LayOutNow();
  const float hidden = view->Area().y - option.ToCanvas().Bounds(option.Area()).y;
  if (hidden > 0) view->ScrollTo(view->Offset() + hidden);
}

bool QuestionUI::ClosePrice() {
  const auto option = std::exchange(opened, {}).lock();
  if (!option) return false;
  SetLabel(*option, openedText, JapaneseCharsPerLine);
  option->Find("pay")->SetActive(false);
  option->Find("price")->SetActive(true);
  return true;
}

void QuestionUI::NotePress(Vec2 place) {
  const auto option = opened.lock();
  if (option && !option->ToCanvas().Bounds(option->Area()).Contains(place)) closing = option;
}

void QuestionUI::Clear() {
  content->RemoveChildren();
  view->ScrollTo(0);
  SetVisible(false);
}

}  // namespace Plotvane
