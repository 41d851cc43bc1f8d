#pragma once

#include <functional>
#include <optional>
#include <string>
#include <vector>

#include "platform/graphics/Texture.h"
#include "platform/ui/ScrollView.h"

namespace Plotvane {

/// The list of the story's episodes, which players know as seasons. Each has a title and an image. The
/// current season is highlighted.
class SeasonSelectionUI {
 public:
  struct Season {
    std::string id;
    std::string title;
    TexturePtr image;
    /// Called when the player taps the season, unless it is the current one.
    std::function<void()> onClick;
  };

  /// If the layout lacks a required element, appends an error message to `layoutErrors`.
  SeasonSelectionUI(Ui::Element& screen, std::string& layoutErrors);

  void SetSeasons(const std::vector<Season>& seasons);
  /// Highlights a season, or none if `seasonId` has no value. The highlight doesn't change when the list is
  /// replaced or the player taps a season.
  void SelectSeason(std::optional<std::string> seasonId);
  void ScrollToTop() { scroll->ScrollTo(0); }

 private:
  struct Tile {
    std::string seasonId;
    Ui::Element* element;
  };

  Ui::ScrollView* scroll = nullptr;
  Ui::Element *content = nullptr, *tileTemplate = nullptr;
  std::vector<Tile> tiles;
  std::optional<std::string> selectedId;
};

}  // namespace Plotvane
