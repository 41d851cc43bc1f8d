#include "ui/menu/ShopUI.h"

#include <algorithm>
#include <limits>

#include "platform/ui/ImageView.h"
#include "platform/ui/Layout.h"
#include "ui/common/NonBreakingText.h"

namespace Plotvane {
namespace {

TexturePtr PictureAt(const Ui::Element& icons, std::size_t index) {
  return dynamic_cast<const Ui::ImageView&>(*icons.Children()[index]).GetTexture();
}

}  // namespace

ShopUI::ShopUI(Ui::Element& screen, std::string& missing) {
  missing += Ui::Binder(screen)
                 .Bind("rubiesTab", tabs[0])
                 .Bind("ticketsTab", tabs[1])
                 .Bind("exchangeTab", tabs[2])
                 .Bind("shopList", scroll)
                 .Bind("shopContent", content)
                 .Bind("shopItem", item)
                 .Bind("hotDeal", hotDeal)
                 .Bind("earnPoints", earnPoints)
                 .Bind("points", points)
                 .Bind("rubyIcons", rubyIcons)
                 .Bind("ticketIcons", ticketIcons)
                 .Bind("currencyIcons", currencyIcons)
                 .OnClick("earn",
                          [this] {
                            if (onEarnPoints) onEarnPoints();
                          })
                 .Missing();
  if (!missing.empty()) return;
  for (const Tab tab : {Tab::Rubies, Tab::Tickets, Tab::Exchange}) {
    tabs[static_cast<std::size_t>(tab)]->onClick = [this, tab] { SelectTab(tab); };
  }
}

void ShopUI::SetProducts(std::optional<std::vector<Product>> list) {
  products = std::move(list);
  UpdateProducts();
}

void ShopUI::SelectTab(Tab tab) {
  currentTab = tab;
  tabs[static_cast<std::size_t>(tab)]->SetOn(true);
  scroll->ScrollTo(0);
  UpdateProducts();
  if (onTab) onTab(tab);
}

const ShopUI::Product* ShopUI::FindHotDeal(const std::vector<Product>& products, Tab tab) {
  const Product* found = nullptr;
  for (const Product& product : products) {
    if (product.tab == tab && (!found || product.hotDeal)) found = &product;
  }
  return found;
}

void ShopUI::UpdateProducts() {
  content->RemoveChildren();
  const bool isExchange = currentTab == Tab::Exchange;
  earnPoints->SetActive(isExchange);
  hotDeal->SetActive(false);
  if (!products) return;

  int rubyTiles = 0, ticketTiles = 0;
  for (const Product& product : *products) {
    if (product.tab != currentTab) continue;
    Ui::Element& tile = content->Add(item->Copy());
    tile.SetActive(true);
    Fill(tile, product, product.isTicket ? ticketTiles++ : rubyTiles++);
  }
  const Product* best = isExchange ? nullptr : FindHotDeal(*products, currentTab);
  if (!best) return;
  hotDeal->SetActive(true);
  Fill(*hotDeal, *best, std::numeric_limits<int>::max());
}

void ShopUI::Fill(Ui::Element& tile, const Product& product, int index) {
  const Ui::Element& icons = product.isTicket ? *ticketIcons : *rubyIcons;
  const auto last = static_cast<int>(icons.Children().size()) - 1;
  tile.Find<Ui::ImageView>("icon")->SetTexture(
      PictureAt(icons, static_cast<std::size_t>(std::min(index, last))));
  if (auto* const paidWith = tile.Find<Ui::ImageView>("paidWith")) {
    paidWith->SetActive(product.paidWith.has_value());
    if (product.paidWith)
      paidWith->SetTexture(PictureAt(*currencyIcons, static_cast<std::size_t>(*product.paidWith)));
  }
  tile.Find<Ui::Text>("amount")->SetText("× " + std::to_string(product.amount));
  tile.Find<Ui::Text>("price")->SetText(NonBreakingText::Apply(product.priceText));
  dynamic_cast<Ui::Button&>(tile).onClick = product.onClick;
}

}  // namespace Plotvane
