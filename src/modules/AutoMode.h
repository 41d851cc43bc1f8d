#pragma once

#include <cstddef>

namespace Plotvane {

/// State and timer of auto mode, which continues the story automatically after each text. Longer texts are
/// shown for longer. Choices and pop-ups interrupt auto mode.
class AutoMode {
 public:
  /// Whether a tap only stops auto mode, without continuing the story.
  bool stopsOnTap = true;
  /// Whether auto mode stays off after a choice or a pop-up has interrupted it.
  bool staysOffAfterChoice = true;

  bool IsOn() const { return isOn; }
  void SetOn(bool on) { isOn = on; }

  /// `speed` goes from 0 (slow) to 1 (fast).
  void SetSpeed(float speed);
  /// Starts the timer for a new text. `length` is in UTF-16 code units.
  void StartTimer(std::size_t length);
  /// Must be called once per frame. Returns true when the text has been shown long enough.
  bool UpdateTimer(float seconds);

  /// Call when a choice or a pop-up appears. Returns false if auto mode was already off.
  bool Interrupt();
  /// Call when the player has answered. Returns true if this turns auto mode on again.
  bool Resume();

 private:
  bool isOn = false;
  bool willResume = false;
  /// How long even the shortest text is shown.
  float minSeconds = 2;
  float secondsPerCodeUnit = 0.03f;
  float secondsLeft = 0;
};

}  // namespace Plotvane
