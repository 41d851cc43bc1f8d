#pragma once

#include <functional>
#include <memory>
#include <string>

#include "platform/ui/Layout.h"
#include "platform/ui/ScrollView.h"

namespace Plotvane {

/// The options of a choice. One that costs rubies takes two taps in two places, so that nobody buys it by
/// tapping on: the first opens its price, away from the finger, and a tap on that buys.
class QuestionUI {
 public:
  QuestionUI(Ui::Element& root, std::string& missing);

  /// A tap, or for an option with a price the second one, runs the action, every time: whoever takes the
  /// answer clears the list.
  void AddChoice(const std::string& text, int price, std::function<void()> onClick);
  void Clear();
  void SetVisible(bool visible) { root.SetActive(visible); }

  /// False when none was open.
  bool ClosePrice();
  /// Somebody presses there, in units of the canvas. Beside an option with an open price that closes it.
  void NotePress(Vec2 place);

  bool japaneseMode = false;

 private:
  void SetLabel(Ui::Element& option, const std::string& text, int japaneseCharsPerLine) const;
  void OpenPrice(Ui::Element& option, const std::string& text);

  Ui::Element& root;
  Ui::ScrollView* view = nullptr;
  Ui::Element* content = nullptr;
  Ui::Element* choice = nullptr;
  Ui::Element* premiumChoice = nullptr;

  /// The option whose price is open, and what it says.
  std::weak_ptr<Ui::Element> opened;
  std::string openedText;
  /// The same option once somebody has pressed beside it. It closes when he lets go: nothing moves under a
  /// finger.
  std::weak_ptr<Ui::Element> closing;
};

}  // namespace Plotvane
