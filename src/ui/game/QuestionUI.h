#pragma once

#include <functional>
#include <memory>
#include <string>

#include "platform/ui/Layout.h"
#include "platform/ui/ScrollView.h"

namespace Plotvane {

/// Shows the options of a choice.
///
/// A premium option takes two taps at different positions, which prevents accidental purchases: the first tap
/// shows a button with the price on the other side of the option, and a tap on that button buys the option.
class QuestionUI {
 public:
  /// If the layout lacks a required element, appends an error message to `layoutErrors`.
  QuestionUI(Ui::Element& root, std::string& layoutErrors);

  /// Adds an option. `onSelect` is called whenever the player selects the option, or buys it if `price` is at
  /// least 1. The options stay until `Clear` is called.
  void AddChoice(const std::string& text, int price, std::function<void()> onSelect);
  void Clear();
  void SetVisible(bool visible) { root.SetActive(visible); }

  /// Hides the price button. Returns false if none is visible.
  bool HidePriceButtonIfVisible();
  /// Call this for every press on the canvas. If the press is outside of the option whose price button is
  /// visible, the button is hidden. `position` is in canvas units.
  void HandlePress(Vec2 position);

  /// Whether style tags and line breaks are removed from Japanese texts.
  bool japaneseMode = false;

 private:
  void TogglePriceButtonVisibility(Ui::Element& option);
  void ShowPriceButton(Ui::Element& option);
  void ScrollToShow(const Ui::Element& option);
  void HidePriceButtonIfTappedOutside();

  Ui::Element& root;
  Ui::ScrollView* scrollView = nullptr;
  Ui::Element* optionList = nullptr;
  /// Elements that are copied for each option.
  Ui::Element* freeTemplate = nullptr;
  Ui::Element* premiumTemplate = nullptr;

  /// The option whose price button is visible.
  std::weak_ptr<Ui::Element> openOption;
  /// The option whose price button is hidden when the pointer is released. Hiding it earlier could move the
  /// options under the player's finger.
  std::weak_ptr<Ui::Element> closingOption;
};

}  // namespace Plotvane
