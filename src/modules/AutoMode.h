#pragma once

#include <cstddef>

namespace Plotvane {

/// Reads on by itself: each text stands for a while, a long one longer, then the story goes on. Choices and
/// pop-ups interrupt it.
class AutoMode {
 public:
  /// A tap only ends it.
  bool stopsOnTap = true;
  /// What a choice or a pop-up has interrupted doesn't come back by itself.
  bool staysOffAfterChoice = true;

  bool IsOn() const { return isOn; }
  void Set(bool on) { isOn = on; }

  /// From 0, slow, to 1.
  void SetSpeed(float speed);
  /// A text of so many 16-bit units stands there now.
  void Begin(std::size_t length);
  /// Whether the text has stood long enough. Call once per frame.
  bool Wait(float seconds);

  /// The reader is asked something. Whether it was on.
  bool Interrupt();
  /// The answer is there. Whether it goes on.
  bool Continue();

 private:
  bool isOn = false;
  bool isInterrupted = false;
  float shortest = 2;
  float perUnit = 0.03f;
  float timeLeft = 0;
};

}  // namespace Plotvane
