#pragma once

#include <chrono>
#include <optional>

namespace Plotvane {

class Window;

/// What the frame loop drives.
class FrameListener {
 public:
  virtual ~FrameListener() = default;
  /// Once per frame, before the picture is shown, with the seconds since the last frame.
  virtual void OnFrame(float seconds) = 0;
  /// When another application takes over, and when it gives back. No frames come in between.
  virtual void OnPause(bool /*paused*/) {}
  /// Called between two frames. The next frame begins when this function returns, and is due at `until`.
  virtual void OnIdle(std::chrono::steady_clock::time_point until);
};

struct FrameLoopOptions {
  /// Frames come no faster than this.
  float framesPerSecond = 30;
  /// Passed on in place of the measured time; the loop then runs as fast as it can.
  std::optional<float> fixedSeconds;
};

/// Polls input, calls the listener and shows the picture, until the window is closed or `Stop` is called.
class FrameLoop {
 public:
  explicit FrameLoop(Window& window, FrameLoopOptions options = {}) : window(window), options(options) {}

  void Run(FrameListener& listener);
  /// Runs that many frames at most; for tests and recordings.
  void RunFrames(FrameListener& listener, int count);
  /// May be called by the listener: the present frame is the last.
  void Stop() { stopped = true; }

 private:
  using Time = std::chrono::steady_clock::time_point;

  void RunFrame(FrameListener& listener);

  Window& window;
  FrameLoopOptions options;
  bool stopped = false;
  bool paused = false;
  std::optional<Time> lastFrame;
  Time nextFrame;
};

}  // namespace Plotvane
