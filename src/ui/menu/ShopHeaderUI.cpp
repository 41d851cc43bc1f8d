#include "ui/menu/ShopHeaderUI.h"

#include "platform/ui/Layout.h"

namespace Plotvane {

ShopHeaderUI::ShopHeaderUI(Ui::Element& root, const Clock& clock, std::string& missing) {
  Ui::Text* label = nullptr;
  missing += Ui::Binder(root)
                 .Bind("rubies", rubyRect)
                 .Bind("tickets", ticketRect)
                 .Bind("rubyCount", ruby)
                 .Bind("ticketCount", ticket)
                 .Bind("ticketTimer", label)
                 .OnClick("rubies", [this] { onRubies(); })
                 .OnClick("tickets", [this] { onTickets(); })
                 .Missing();
  if (!missing.empty()) return;
  counter.emplace(*label, clock);
  ticketRect->onFrame = [this](float) { counter->UpdateTimer(); };
  SetVisible(false, false);
}

void ShopHeaderUI::SetVisible(bool ruby, bool ticket) {
  rubyRect->SetActive(ruby);
  ticketRect->SetActive(ticket);
}

}  // namespace Plotvane
