#pragma once

#include <array>
#include <functional>
#include <optional>
#include <string>
#include <vector>

#include "platform/graphics/Texture.h"
#include "platform/ui/ScrollView.h"
#include "platform/ui/Text.h"
#include "platform/ui/Toggle.h"

namespace Plotvane {

/// The shop screen. Two tabs sell rubies and tickets for real money. On the third, the player exchanges one
/// of the currencies for another. A tile only calls its product's `onClick`: payments are up to the caller.
class ShopUI {
 public:
  enum class Tab { Rubies, Tickets, Exchange };
  enum class Currency { Ruby, Ticket, Point };

  struct Product {
    Tab tab = Tab::Rubies;
    /// True if the product consists of tickets, false if it consists of rubies.
    bool isTicket = false;
    std::string priceText;
    /// The currency of the price. Without a value, the product is sold for real money.
    std::optional<Currency> currency;
    int amount = 0;
    /// Whether to show the product in a large tile above the others. See `FindHotDeal`.
    bool hotDeal = false;
    std::function<void()> onClick;
  };

  /// If the layout lacks a required element, appends an error message to `layoutErrors`.
  ShopUI(Ui::Element& screen, std::string& layoutErrors);

  /// Sets the products of all tabs. Pass `std::nullopt` while they are loading: the tabs are then empty.
  void SetProducts(std::optional<std::vector<Product>> newProducts);
  void SelectTab(Tab tab);
  Tab CurrentTab() const { return currentTab; }
  void SetPoints(int balance) { pointsText->SetText(std::to_string(balance)); }

  /// Called after a tab has been selected, by the player or by `SelectTab`.
  std::function<void(Tab tab)> onTabSelected;
  std::function<void()> onEarnPoints;

  /// Returns the last product of the tab that is marked as a hot deal. If none is marked, returns the tab's
  /// first product, or null if the tab is empty.
  static const Product* FindHotDeal(const std::vector<Product>& products, Tab tab);

 private:
  void UpdateProducts();
  void FillTile(Ui::Element& tile, const Product& product);
  TexturePtr FindIcon(const Product& product) const;

  std::optional<std::vector<Product>> products;
  Tab currentTab = Tab::Rubies;

  /// Indexed by `Tab`.
  std::array<Ui::Toggle*, 3> tabs{};
  Ui::ScrollView* scroll = nullptr;
  Ui::Element *tileList = nullptr, *tileTemplate = nullptr, *hotDealTile = nullptr, *pointsRow = nullptr,
              *rubyIcons = nullptr, *ticketIcons = nullptr, *currencyIcons = nullptr;
  Ui::Text* pointsText = nullptr;
};

}  // namespace Plotvane
