#include "ui/menu/MainMenuUI.h"

#include <algorithm>

#include "base/Log.h"
#include "platform/ui/Button.h"

namespace Plotvane {

// Sets the click handler of a button in the main menu, or hides the button if `onClick` is empty. `hasBadge`:
// whether the button shows its notification badge.
void MainMenuUI::SetButton(const std::string& name, std::function<void()> onClick, bool hasBadge) {
  auto* button = screen.Find<Ui::Button>("Btn" + name);
  if (!button) {
    Log::Warning("Button Btn" + name + " not found");
    return;
  }
  button->SetActive(static_cast<bool>(onClick));
  // A row without visible buttons would leave a gap.
  Ui::Element& row = *button->Parent();
  row.SetActive(std::ranges::any_of(row.Children(), &Ui::Element::IsActive));
  if (!onClick) return;
  button->onClick = std::move(onClick);
  if (auto* badge = button->FindChild("Badge")) badge->SetActive(hasBadge);
}

}  // namespace Plotvane
