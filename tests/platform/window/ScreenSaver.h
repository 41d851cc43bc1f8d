#pragma once

namespace Plotvane {

/// Makes the X server's screen saver start after one second without input.
class ScreenSaver {
 public:
  ScreenSaver();
  ~ScreenSaver();
  ScreenSaver(const ScreenSaver&) = delete;
  ScreenSaver& operator=(const ScreenSaver&) = delete;

  bool IsRunning() const;

 private:
  /// An Xlib `Display`. The type isn't named here because Xlib's headers define macros for common words.
  void* const display;
};

}  // namespace Plotvane
