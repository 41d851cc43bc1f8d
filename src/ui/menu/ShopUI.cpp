#include "ui/menu/ShopUI.h"

#include <algorithm>

#include "platform/ui/ImageView.h"
#include "platform/ui/Layout.h"
#include "ui/common/NonBreakingText.h"

namespace Plotvane {
namespace {

TexturePtr TextureAt(const Ui::Element& icons, std::size_t index) {
  return dynamic_cast<const Ui::ImageView&>(*icons.Children()[index]).GetTexture();
}

}  // namespace

// Finds the elements of the shop in its layout and sets their handlers.
ShopUI::ShopUI(Ui::Element& screen, std::string& layoutErrors) {
  const auto earnPoints = [this] {
    if (onEarnPoints) onEarnPoints();
  };
  layoutErrors += Ui::Binder(screen)
                      .Bind("rubiesTab", tabs[0])
                      .Bind("ticketsTab", tabs[1])
                      .Bind("exchangeTab", tabs[2])
                      .Bind("shopList", scroll)
                      .Bind("shopContent", tileList)
                      .Bind("shopItem", tileTemplate)
                      .Bind("hotDeal", hotDealTile)
                      .Bind("earnPoints", pointsRow)
                      .Bind("points", pointsText)
                      .Bind("rubyIcons", rubyIcons)
                      .Bind("ticketIcons", ticketIcons)
                      .Bind("currencyIcons", currencyIcons)
                      .OnClick("earn", earnPoints)
                      .Errors();
  if (!layoutErrors.empty()) return;  // The caller then discards this object.
  for (const Tab tab : {Tab::Rubies, Tab::Tickets, Tab::Exchange}) {
    tabs[static_cast<std::size_t>(tab)]->onClick = [this, tab] { SelectTab(tab); };
  }
}

void ShopUI::SetProducts(std::optional<std::vector<Product>> newProducts) {
  products = std::move(newProducts);
  UpdateProducts();
}

void ShopUI::SelectTab(Tab tab) {
  currentTab = tab;
  tabs[static_cast<std::size_t>(tab)]->SetOn(true);
  scroll->ScrollTo(0);
  UpdateProducts();
  if (onTabSelected) onTabSelected(tab);
}

const ShopUI::Product* ShopUI::FindHotDeal(const std::vector<Product>& products, Tab tab) {
  const Product* result = nullptr;
  for (const Product& product : products) {
    if (product.tab != tab) continue;
    if (!result || product.hotDeal) result = &product;
  }
  return result;
}

// Shows the products on the current tab of the shop, each in its own tile. The hot deal (see `FindHotDeal`)
// is also shown in a large tile above the others, except on the exchange tab.
void ShopUI::UpdateProducts() {
  const bool isExchange = currentTab == Tab::Exchange;
  pointsRow->SetActive(isExchange);
  tileList->RemoveChildren();
  hotDealTile->SetActive(false);
  if (!products) return;

  for (const Product& product : *products) {
    if (product.tab != currentTab) continue;
    Ui::Element& tile = tileList->Add(tileTemplate->Copy());
    tile.SetActive(true);
    FillTile(tile, product);
  }
  const Product* const hotDeal = FindHotDeal(*products, currentTab);
  if (hotDeal && !isExchange) {
    hotDealTile->SetActive(true);
    FillTile(*hotDealTile, *hotDeal);
  }
}

// Returns the icon for a product in the shop. Later products usually contain more rubies or tickets, so each
// product gets the next larger icon. If there are too few icons, the last one is used.
TexturePtr ShopUI::FindIcon(const Product& product) const {
  const auto isSameKind = [&](const Product& other) {
    return other.tab == product.tab && other.isTicket == product.isTicket;
  };
  const Product* const firstProduct = products->data();
  const auto previousCount = std::count_if(firstProduct, &product, isSameKind);
  const Ui::Element& icons = product.isTicket ? *ticketIcons : *rubyIcons;
  const std::size_t lastIcon = icons.Children().size() - 1;
  return TextureAt(icons, std::min(static_cast<std::size_t>(previousCount), lastIcon));
}

// Shows a product's icon, amount and price in a tile of the shop.
void ShopUI::FillTile(Ui::Element& tile, const Product& product) {
  tile.Find<Ui::ImageView>("icon")->SetTexture(FindIcon(product));
  tile.Find<Ui::Text>("amount")->SetText("× " + std::to_string(product.amount));
  tile.Find<Ui::Text>("price")->SetText(NonBreakingText::Apply(product.priceText));
  // The tile of the hot deal has no currency icon: hot deals are always sold for real money.
  if (auto* const currencyIcon = tile.Find<Ui::ImageView>("paidWith")) {
    currencyIcon->SetActive(product.currency.has_value());
    if (product.currency)
      currencyIcon->SetTexture(TextureAt(*currencyIcons, static_cast<std::size_t>(*product.currency)));
  }
  dynamic_cast<Ui::Button&>(tile).onClick = product.onClick;
}

}  // namespace Plotvane
