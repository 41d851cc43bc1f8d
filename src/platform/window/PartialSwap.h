#pragma once

#include <span>

#include "platform/graphics/Geometry.h"

namespace Plotvane {

/// Shows parts of what was drawn for a window and leaves the rest of it as it is, where that saves work: on
/// X11 when the processor draws. A graphics card shows a whole picture as fast.
class PartialSwap {
 public:
  /// For the window that is drawn to now.
  static PartialSwap OfCurrentWindow();

  bool IsPossible() const { return copy != nullptr; }
  /// Whole pixels, y counts from the bottom.
  void Show(std::span<const Rect> places) const;

 private:
  using Copy = void(void* display, unsigned long window, int x, int y, int width, int height);

  void* display = nullptr;
  unsigned long window = 0;
  Copy* copy = nullptr;
};

}  // namespace Plotvane
