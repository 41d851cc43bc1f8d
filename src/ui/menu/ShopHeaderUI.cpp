#include "ui/menu/ShopHeaderUI.h"

#include "platform/ui/Layout.h"

namespace Plotvane {

// Sets up the display of the player's rubies and tickets, with the time until the next ticket.
ShopHeaderUI::ShopHeaderUI(Ui::Element& root, const Clock& clock, std::string& layoutErrors) {
  Ui::Text* countdownLabel = nullptr;
  layoutErrors += Ui::Binder(root)
                      .Bind("rubies", rubies)
                      .Bind("tickets", tickets)
                      .Bind("rubyPlus", rubyPlus)
                      .Bind("ticketPlus", ticketPlus)
                      .Bind("rubyCount", rubyCount)
                      .Bind("ticketCount", ticketCount)
                      .Bind("ticketTimer", countdownLabel)
                      .OnClick("rubies", [this] { onRubiesTapped(); })
                      .OnClick("tickets", [this] { onTicketsTapped(); })
                      .Errors();
  if (!layoutErrors.empty()) return;  // The caller then discards this object.
  countdown.emplace(*countdownLabel, clock);
  tickets->onFrame = [this](float) { countdown->UpdateTimer(); };
  SetVisible(/*rubiesVisible=*/false, /*ticketsVisible=*/false);
}

void ShopHeaderUI::SetVisible(bool rubiesVisible, bool ticketsVisible) {
  rubies->SetActive(rubiesVisible);
  tickets->SetActive(ticketsVisible);
}

void ShopHeaderUI::SetPlusSignsVisible(bool visible) {
  rubyPlus->SetActive(visible);
  ticketPlus->SetActive(visible);
}

}  // namespace Plotvane
