#pragma once

#include <functional>
#include <optional>
#include <string>
#include <vector>

#include "platform/graphics/Texture.h"
#include "platform/ui/ScrollView.h"

namespace Plotvane {

/// The seasons of the story, each with its picture; the one that is being read is marked.
class SeasonSelectionUI {
 public:
  struct Season {
    std::string id;
    std::string title;
    TexturePtr image;
    /// Runs at a tap, unless the season is the marked one.
    std::function<void()> onClick;
  };

  SeasonSelectionUI(Ui::Element& screen, std::string& missing);

  void SetSeasons(const std::vector<Season>& seasons);
  /// The mark stays over a new list; taps leave it where it is.
  void SelectSeason(std::optional<std::string> id);
  void ScrollToTop() { scroll->ScrollTo(0); }

 private:
  struct Item {
    std::string id;
    Ui::Element* tile;
  };

  Ui::ScrollView* scroll = nullptr;
  Ui::Element *content = nullptr, *item = nullptr;
  std::vector<Item> items;
  std::optional<std::string> selectedId;
};

}  // namespace Plotvane
