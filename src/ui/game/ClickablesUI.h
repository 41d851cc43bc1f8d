#pragma once

#include <optional>
#include <string>
#include <utility>
#include <vector>

#include "platform/ui/Element.h"

namespace Plotvane {

/// UI elements over the scene's clickable objects. The scene draws the objects and handles taps on them;
/// these elements add keyboard selection, an input delay and a highlight under the mouse.
class ClickablesUI {
 public:
  struct Clickable {
    std::string id;
    /// Bounding box on the screen, in pixels.
    Rect area;
  };

  explicit ClickablesUI(Ui::Element& root) : root(root) {}

  /// Call this once per frame with the scene's clickable objects.
  void Show(const std::vector<Clickable>& clickables);
  /// Whether the input delay of all clickable objects is over, so that the player has had time to see them.
  bool IsInputDelayOver() const;
  /// If the player has activated an object by keyboard since the last call, returns the object's area.
  std::optional<Rect> ConsumeAreaActivatedByKeyboard() { return std::exchange(activatedArea, {}); }

 private:
  class HitArea;

  std::size_t CountUnchangedClickables(const std::vector<Clickable>& newClickables) const;

  Ui::Element& root;
  std::optional<Rect> activatedArea;
};

}  // namespace Plotvane
