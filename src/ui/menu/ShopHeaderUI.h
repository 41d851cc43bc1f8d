#pragma once

#include <functional>

#include "platform/ui/Element.h"
#include "ui/menu/CountdownLabelUI.h"

namespace Plotvane {

/// Shows how many rubies and tickets the player has, and the time until the next ticket.
class ShopHeaderUI {
 public:
  /// If the layout lacks a required element, appends an error message to `layoutErrors`.
  ShopHeaderUI(Ui::Element& root, const Clock& clock, std::string& layoutErrors);

  void SetVisible(bool rubiesVisible, bool ticketsVisible);
  /// Shows or hides the plus signs, which tell the player that a tap on a balance opens the shop.
  void SetPlusSignsVisible(bool visible);
  void SetRubies(int count) { rubyCount->SetText(std::to_string(count)); }
  void SetTickets(int count) { ticketCount->SetText(std::to_string(count)); }
  /// Shows the time until the next ticket.
  void SetTicketTimer(int seconds) { countdown->StartCountdown(seconds); }

  // Called when the player taps the balance of rubies or tickets.
  std::function<void()> onRubiesTapped, onTicketsTapped;

 private:
  Ui::Element *rubies = nullptr, *tickets = nullptr, *rubyPlus = nullptr, *ticketPlus = nullptr;
  Ui::Text *rubyCount = nullptr, *ticketCount = nullptr;
  std::optional<CountdownLabelUI> countdown;
};

}  // namespace Plotvane
