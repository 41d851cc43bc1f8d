#pragma once

#include <string>

namespace Plotvane {

/// State and timer of auto mode, which continues the story automatically after each text. Longer texts are
/// shown for longer. Choices and pop-ups interrupt auto mode.
class AutoMode {
 public:
  /// Whether a tap only stops auto mode, without continuing the story.
  bool stopsOnTap = true;
  /// Whether auto mode stays off after a choice or a pop-up has interrupted it.
  bool staysOffAfterChoice = true;

  bool IsEnabled() const { return isEnabled; }
  void SetEnabled(bool enabled) { isEnabled = enabled; }

  /// `normalizedSpeed`: from 0 (slow) to 1 (fast).
  void SetSpeed(float normalizedSpeed);
  /// The duration of the timer depends on the length of the text.
  void StartReadingTimer(const std::string& text);
  /// Must be called once per frame.
  void AdvanceTimer(float seconds);
  /// Whether the text has been shown long enough.
  bool HasTimerExpired() const { return secondsLeft <= 0; }

  /// Call when a choice or a pop-up appears. Returns false if auto mode was already off.
  bool InterruptIfEnabled();
  /// Call when the player has made a choice or closed a pop-up. Turns auto mode on again if it was
  /// interrupted and `staysOffAfterChoice` is false. Returns true in this case.
  bool ResumeIfInterrupted();

 private:
  bool isEnabled = false;
  bool willResume = false;
  /// Minimum time for which a text is shown.
  float minSeconds = 2;
  float secondsPerCodeUnit = 0.03f;
  float secondsLeft = 0;
};

}  // namespace Plotvane
