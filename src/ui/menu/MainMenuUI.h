#pragma once

#include <functional>
#include <string>

#include "platform/ui/Element.h"

namespace Plotvane {

/// The list of all that the menus offer.
class MainMenuUI {
 public:
  explicit MainMenuUI(Ui::Element& screen) : screen(screen) {}

  /// The button "BtnNAME" of the layout; without an action it is not shown.
  void SetButton(const std::string& name, std::function<void()> onClick, bool hasBadge = false);

 private:
  Ui::Element& screen;
};

}  // namespace Plotvane
