#pragma once

#include <array>
#include <functional>
#include <optional>
#include <string>
#include <vector>

#include "platform/ui/ScrollView.h"
#include "platform/ui/Text.h"
#include "platform/ui/Toggle.h"

namespace Plotvane {

/// The shop: what can be had for money, and what can be exchanged. A tile only runs the action that came with
/// it.
class ShopUI {
 public:
  enum class Tab { Rubies, Tickets, Exchange };
  enum class Currency { Ruby, Ticket, Point };

  struct Product {
    Tab tab = Tab::Rubies;
    /// Gives tickets, otherwise rubies.
    bool isTicket = false;
    std::string priceText;
    /// What is given for it; none for money.
    std::optional<Currency> paidWith;
    int amount = 0;
    /// Shown large above the others.
    bool hotDeal = false;
    std::function<void()> onClick;
  };

  ShopUI(Ui::Element& screen, std::string& missing);

  void SetProducts(std::optional<std::vector<Product>> list);
  void SelectTab(Tab tab);
  Tab CurrentTab() const { return currentTab; }
  void SetPoints(int points) { this->points->SetText(std::to_string(points)); }

  std::function<void(Tab)> onTab;
  std::function<void()> onEarnPoints;

  /// The last product of the tab that is marked as a hot deal, otherwise its first; null when it has none.
  static const Product* FindHotDeal(const std::vector<Product>& products, Tab tab);

 private:
  void UpdateProducts();
  void Fill(Ui::Element& tile, const Product& product, int index);

  std::optional<std::vector<Product>> products;
  Tab currentTab = Tab::Rubies;

  std::array<Ui::Toggle*, 3> tabs{};
  Ui::ScrollView* scroll = nullptr;
  Ui::Element *content = nullptr, *item = nullptr, *hotDeal = nullptr, *earnPoints = nullptr,
              *rubyIcons = nullptr, *ticketIcons = nullptr, *currencyIcons = nullptr;
  Ui::Text* points = nullptr;
};

}  // namespace Plotvane
