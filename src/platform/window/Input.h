#pragma once

#include <cstdint>
#include <string>
#include <vector>

#include "platform/graphics/Geometry.h"

namespace Plotvane {

/// A finger on the screen. After a quick tap, `isNew` and `isLifted` are true in the same frame.
struct Touch {
  std::int64_t id = 0;
  Vec2 position;
  bool isNew = true;      ///< touched the screen in this frame
  bool isLifted = false;  ///< left the screen in this frame
};

/// Keys for text editing and navigation. Typed characters arrive as `Input::text`.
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

/// The player's input in one frame. Positions are in pixels from the window's lower left corner. The finger
/// that touched the screen last also acts as the pointer.
struct Input {
  Vec2 pointer;
  /// Whether the pointer is over the window.
  bool pointerInside = false;
  bool pointerDown = false;
  bool pointerPressed = false;   ///< went down in this frame
  bool pointerReleased = false;  ///< went up in this frame
  /// Steps of the mouse wheel in this frame: positive x to the right, positive y away from the player.
  Vec2 wheel;

  /// Fingers on the screen, including those lifted in this frame.
  std::vector<Touch> touches;

  bool backPressed = false;   ///< Escape or the device's back key went down in this frame
  bool spacePressed = false;  ///< the space bar went down in this frame
  /// Text typed in this frame, in UTF-8. Empty unless the window's text input is on.
  std::string text;
  /// Text that an input method (IME) is still composing.
  std::string composition;
  /// Keys pressed in this frame. Handle them after `text`, which was typed before.
  std::vector<EditKey> keys;
};

}  // namespace Plotvane
