#pragma once

namespace Plotvane {

/// The display's own, which waits for a second without input.
class ScreenSaver {
 public:
  ScreenSaver();
  ~ScreenSaver();
  ScreenSaver(const ScreenSaver&) = delete;
  ScreenSaver& operator=(const ScreenSaver&) = delete;

  bool IsOn() const;

 private:
  void* const display;
};

}  // namespace Plotvane
