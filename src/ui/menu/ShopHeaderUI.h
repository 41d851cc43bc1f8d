#pragma once

#include <functional>

#include "platform/ui/Element.h"
#include "ui/menu/CountdownLabelUI.h"

namespace Plotvane {

/// The player's rubies and tickets, with the time to the next ticket. A tap on either asks for more of it.
class ShopHeaderUI {
 public:
  ShopHeaderUI(Ui::Element& root, const Clock& clock, std::string& missing);

  void SetVisible(bool ruby, bool ticket);
  void SetRubies(int count) { ruby->SetText(std::to_string(count)); }
  void SetTickets(int count) { ticket->SetText(std::to_string(count)); }
  void SetTicketTimer(int seconds) { counter->StartCountdown(seconds); }

  std::function<void()> onRubies, onTickets;

 private:
  Ui::Element *rubyRect = nullptr, *ticketRect = nullptr;
  Ui::Text *ruby = nullptr, *ticket = nullptr;
  std::optional<CountdownLabelUI> counter;
};

}  // namespace Plotvane
