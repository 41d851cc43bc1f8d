#pragma once

#include <cstdint>
#include <string>
#include <vector>

#include "platform/graphics/Geometry.h"

namespace Plotvane {

/// A finger. After a quick tap it is new and lifted in the same frame.
struct Touch {
  std::int64_t id = 0;
  Vec2 position;
  bool isNew = true;      ///< came in this frame
  bool isLifted = false;  ///< went in this frame
};

/// Keys that edit a text or move through a page; letters arrive as text.
enum class EditKey {
  Backspace,
  Delete,
  Left,
  Right,
  Up,
  Down,
  Home,
  End,
  Enter,
  Tab,
  BackTab,
  SelectAll,
  Copy,
  Cut,
  Paste
};

/// What the player did up to this frame. Positions are pixels of the window, the origin in its lower left
/// corner. The finger that came last moves the pointer and presses it, too.
struct Input {
  Vec2 pointer;
  /// Whether the pointer is over the window.
  bool pointerInside = false;
  bool pointerDown = false;
  bool pointerPressed = false;   ///< went down in this frame
  bool pointerReleased = false;  ///< went up in this frame
  /// Turns of the wheel in this frame: positive x to the right, positive y away from the player.
  Vec2 wheel;

  /// Fingers on the screen, and those lifted in this frame.
  std::vector<Touch> touches;

  bool backPressed = false;   ///< Escape or the device's back key went down in this frame
  bool spacePressed = false;  ///< space went down in this frame
  /// Typed in this frame, UTF-8. Empty unless the window takes text.
  std::string text;
  /// Text that an input method (IME) is still composing.
  std::string composition;
  /// Pressed after the text was typed.
  std::vector<EditKey> keys;
};

}  // namespace Plotvane
