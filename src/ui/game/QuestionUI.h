#pragma once

#include <functional>
#include <string>

#include "platform/ui/Layout.h"
#include "platform/ui/ScrollView.h"

namespace Plotvane {

/// The options of a choice. Those that cost rubies show their price.
class QuestionUI {
 public:
  QuestionUI(Ui::Element& root, std::string& missing);

  /// A tap runs the action, every time: whoever takes the answer clears the list.
  void AddChoice(const std::string& text, int price, std::function<void()> onClick);
  void Clear();
  void SetVisible(bool visible);
  bool IsVisible() const { return root.IsActive(); }

  bool japaneseMode = false;

 private:
  Ui::Element& root;
  Ui::ScrollView* view = nullptr;
  Ui::Element* content = nullptr;
  Ui::Element* choice = nullptr;
  Ui::Element* premiumChoice = nullptr;
};

}  // namespace Plotvane
