/*
 * Builds a tile for each season and marks the selected one. `SetSeasons` rebuilds the tiles and
 * then reapplies the stored selection through `SelectSeason`, so the two can be called in either
 * order. A tap only runs the season's callback; the highlight moves when `SelectSeason` is called.
 */
#include "ui/menu/SeasonSelectionUI.h"

#include "platform/ui/Button.h"
#include "platform/ui/ImageView.h"
#include "platform/ui/Layout.h"
#include "platform/ui/Text.h"
#include "ui/common/NonBreakingText.h"

namespace Plotvane {

SeasonSelectionUI::SeasonSelectionUI(Ui::Element& screen, std::string& layoutErrors) {
  layoutErrors += Ui::Binder(screen)
                      .Bind("seasonList", scroll)
                      .Bind("seasonContent", content)
                      .Bind("season", tileTemplate)
                      .Errors();
}

// Replaces the list of seasons from which the player can choose. Each one gets a tile: a copy of the layout's
// template.
void SeasonSelectionUI::SetSeasons(const std::vector<Season>& seasons) {
  content->RemoveChildren();
  // These entries point to the tiles just removed, and `SelectSeason` would otherwise still use
  // them.
  tiles.clear();
  for (const Season& season : seasons) {
    Ui::Element& tile = content->Add(tileTemplate->Copy());
    tile.SetActive(true);
    tile.Find("titlePlate")->SetActive(!season.title.empty());
    tile.Find<Ui::Text>("title")->SetText(NonBreakingText::Apply(season.title));
    tile.Find<Ui::ImageView>("image")->SetTexture(season.image);
    // `selectedId` is read at the time of the tap, so a changed selection needs no new handlers.
    dynamic_cast<Ui::Button&>(tile).onClick = [this, id = season.id, onClick = season.onClick] {
      if (onClick && selectedId != id) onClick();
    };
    tiles.push_back({season.id, &tile});
  }
  ScrollToTop();
  SelectSeason(selectedId);
}

void SeasonSelectionUI::SelectSeason(std::optional<std::string> seasonId) {
  selectedId = std::move(seasonId);
  for (const Tile& tile : tiles) tile.element->Find("selection")->SetActive(tile.seasonId == selectedId);
}

}  // namespace Plotvane
