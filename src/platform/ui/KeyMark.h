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
  /// The player goes on without the keys.
  void Clear();
  /// The story reads on: there the Enter key is for reading, until the mark is moved again.
  void Rest() { Mark(nullptr); }
  /// After something has appeared or gone: for whoever uses the keys, the mark is always where they act.
  void Follow();

  /// A tap beside everything. False when the story does not lie open there: then it was for what covers it,
  /// or for the only thing there that can be pressed.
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
  /// Where the keys begin while nothing is marked: at what stands out. Null when nothing does.
  Element* Beginning(const Reach& reach) const;
  void Explore(Element& element, Reach& reach) const;
  void Mark(Element* element);
  bool Press(Element* element);

  Element& surface;
  std::weak_ptr<Element> marked;
  bool isUsed = false;
  /// What was marked below the covers that have opened since; the mark returns there.
  std::vector<std::weak_ptr<Element>> left;
};

}  // namespace Plotvane::Ui
