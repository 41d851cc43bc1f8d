#include "ui/game/QuestionUI.h"

#include <limits>
#include <utility>

#include "platform/ui/Canvas.h"
#include "platform/ui/Text.h"
#include "ui/common/NonBreakingText.h"

namespace Plotvane {
namespace {

/// Removes the line breaks and style tags of a Japanese text. The text element then wraps it between phrases.
std::string JoinJapaneseLines(const std::string& text) {
  constexpr int Unlimited = std::numeric_limits<int>::max();
  return NonBreakingText::WrapJapanese(text, Unlimited);
}

/// Moves the price button of an option to the side that the player hasn't tapped, so that a double tap
/// doesn't buy the option.
void MovePriceButtonAwayFromTap(Ui::Element& option) {
  const auto& textButton = *option.Find<Ui::Button>("answer");
  const bool isTappedOnRight = textButton.LastTapPosition().x > textButton.Bounds().Center().x;
  const std::size_t buttonIndex = isTappedOnRight ? 0 : 1;
  option.Add(option.Find("pay")->shared_from_this(), buttonIndex);
}

}  // namespace

// Sets up the list of options from which the player chooses. Each option will be a copy of a template in the
// layout.
QuestionUI::QuestionUI(Ui::Element& root, std::string& layoutErrors) : root(root) {
  layoutErrors += Ui::Binder(root)
                      .Bind("choicesView", scrollView)
                      .Bind("choices", optionList)
                      .Bind("choice", freeTemplate)
                      .Bind("premiumChoice", premiumTemplate)
                      .Errors();
  if (!layoutErrors.empty()) return;  // The caller then discards this object.
  freeTemplate->SetActive(false);
  premiumTemplate->SetActive(false);
  SetVisible(false);
  // Tapping a premium option shows a button with its price.
  root.onFrame = [this](float) { HidePriceButtonIfTappedOutside(); };
}

// Adds an option that the player can choose. A tap on a free option selects it. A tap on a premium option,
// which costs rubies, shows or hides a second button with the price. A tap on that button buys the option.
void QuestionUI::AddChoice(const std::string& text, int price, std::function<void()> onSelect) {
  const bool isPremium = price >= 1;
  const Ui::Element& optionTemplate = isPremium ? *premiumTemplate : *freeTemplate;
  Ui::Element& option = optionList->Add(optionTemplate.Copy());
  option.Find<Ui::Text>("choiceText")->SetText(japaneseMode ? JoinJapaneseLines(text) : text);
  if (isPremium) {
    option.Find<Ui::Text>("priceText")->SetText(std::to_string(price));
    option.Find<Ui::Text>("payText")->SetText(std::to_string(price));
    option.Find<Ui::Button>("answer")->onClick = [this, &option] { TogglePriceButtonVisibility(option); };
    option.Find<Ui::Button>("pay")->onClick = std::move(onSelect);
  } else {
    option.FindByType<Ui::Button>()->onClick = std::move(onSelect);
  }
  option.SetActive(true);
}

void QuestionUI::TogglePriceButtonVisibility(Ui::Element& option) {
  const bool wasOpen = openOption.lock().get() == &option;
  HidePriceButtonIfVisible();
  if (!wasOpen) ShowPriceButton(option);
}

// Replaces the price tag of a premium option with the button that buys the option.
void QuestionUI::ShowPriceButton(Ui::Element& option) {
  openOption = option.weak_from_this();
  MovePriceButtonAwayFromTap(option);
  option.Find("pay")->SetActive(true);
  option.Find("price")->SetActive(false);
  // The button leaves less width for the text, so the option may have become taller.
  ScrollToShow(option);
}

// Scrolls down if the option extends below the visible part of the list.
void QuestionUI::ScrollToShow(const Ui::Element& option) {
  root.GetCanvas()->LayOutNow();
  const float hiddenHeight = scrollView->Bounds().y - option.BoundsOnCanvas().y;
  if (hiddenHeight > 0) scrollView->ScrollTo(scrollView->Offset() + hiddenHeight);
}

bool QuestionUI::HidePriceButtonIfVisible() {
  const auto option = openOption.lock();
  openOption.reset();
  if (!option) return false;
  option->Find("pay")->SetActive(false);
  option->Find("price")->SetActive(true);
  return true;
}

void QuestionUI::HandlePress(Vec2 position) {
  const auto option = openOption.lock();
  if (!option) return;
  const bool isInside = option->BoundsOnCanvas().Contains(position);
  if (!isInside) closingOption = option;
}

// Hides the price button of an option after a tap outside of the option, when the pointer has been released.
void QuestionUI::HidePriceButtonIfTappedOutside() {
  if (closingOption.expired() || root.GetCanvas()->IsPointerDown()) return;
  // If the same tap has already shown the price button of another option, don't hide that one.
  const bool isStillOpen = closingOption.lock() == openOption.lock();
  closingOption.reset();
  if (isStillOpen) HidePriceButtonIfVisible();
}

void QuestionUI::Clear() {
  optionList->RemoveChildren();
  scrollView->ScrollTo(0);
  SetVisible(false);
}

}  // namespace Plotvane
