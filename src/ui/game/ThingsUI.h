#pragma once

#include <optional>
#include <string>
#include <utility>
#include <vector>

#include "platform/ui/Element.h"

namespace Plotvane {

/// The things in the scene that the story lets the reader touch. They are drawn and touched there; here they
/// are known to the screen, so that keys can mark them, and nobody touches what he had no time to see.
class ThingsUI {
 public:
  struct Thing {
    std::string id;
    Rect place;  ///< in pixels
  };

  explicit ThingsUI(Ui::Element& root) : root(root) {}

  /// Once per frame.
  void Show(const std::vector<Thing>& things);
  /// False for a moment after new ones have come.
  bool AreSettled() const;
  /// The place of the one that was pressed by a key, once.
  std::optional<Rect> TakeTouched() { return std::exchange(touched, {}); }

 private:
  class Spot;

  Ui::Element& root;
  std::optional<Rect> touched;
};

}  // namespace Plotvane
