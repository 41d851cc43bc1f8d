#pragma once

#include <functional>
#include <string>

#include "platform/ui/Element.h"

namespace Plotvane {

/// The main menu: buttons for the other screens and for links.
class MainMenuUI {
 public:
  explicit MainMenuUI(Ui::Element& screen) : screen(screen) {}

  /// Sets the click handler of the button that the layout calls "Btn" + `name`. The button is hidden if
  /// `onClick` is empty.
  void SetButton(const std::string& name, std::function<void()> onClick, bool hasBadge = false);

 private:
  Ui::Element& screen;
};

}  // namespace Plotvane
