#pragma once

#include <memory>
#include <vector>

#include "platform/ui/Element.h"

namespace Plotvane::Ui {

/// Keys stand in for the finger: arrows and Tab move a mark over all that can be pressed, Enter presses what
/// is marked, or else the main button. There is no mark until a key has moved it.
class KeyMark {
 public:
  explicit KeyMark(Element& surface) : surface(surface) {}

  /// False when there is nothing to do for the key.
  bool Take(EditKey key);
  /// Null when nothing is marked, or when it has gone out of sight.
  Element* Marked() const;
  void Clear() { Mark(nullptr); }

  /// A tap beside everything. False when the story does not lie open there: then it was for what covers it.
  bool TapBeside();

 private:
  /// What lies on top of the last cover.
  struct Reach {
    std::vector<Element*> controls;  ///< in the order of the layout
    Element* main = nullptr;
    Element* page = nullptr;   ///< something to scroll in which nothing can be pressed
    Element* cover = nullptr;  ///< as large as the surface; keeps taps and keys from what lies below
  };

  Reach FindReach() const;
  void Explore(Element& element, Reach& reach) const;
  void Mark(Element* element);
  bool Press(Element* element);

  Element& surface;
  std::weak_ptr<Element> marked;
};

}  // namespace Plotvane::Ui
