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

  /// `normalizedSpeed`: from 0 (slow) to 1 (fast).
  void SetSpeed(float normalizedSpeed);
  /// Starts the timer for a new text. `textLength` is in UTF-16 code units.
  void StartReadingTimer(std::size_t textLength);
  /// Must be called once per frame.
  void AdvanceTimer(float seconds);
  /// Whether the text has been shown long enough.
  bool HasTimerExpired() const { return secondsLeft <= 0; }

  /// Call when a choice or a pop-up appears. Returns false if auto mode was already off.
  bool InterruptIfOn();
  /// Call when the player has answered. Returns true if this turns auto mode on again.
  bool ResumeIfInterrupted();

 private:
  bool isOn = false;
  bool willResume = false;
  /// How long even the shortest text is shown.
  float minSeconds = 2;
  float secondsPerCodeUnit = 0.03f;
  float secondsLeft = 0;
};

}  // namespace Plotvane
