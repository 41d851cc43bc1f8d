#pragma once

#include <chrono>
#include <optional>

namespace Plotvane {

class Window;

/// Interface for the callbacks of `FrameLoop`.
class FrameListener {
 public:
  virtual ~FrameListener() = default;
  /// Called once per frame, before the window's image is shown. `seconds`: time since the previous frame.
  virtual void OnFrame(float seconds) = 0;
  /// Called when the application is paused, e.g. because its window was minimized, and when it resumes. There
  /// are no frames in between.
  virtual void OnPause(bool /*paused*/) {}
  /// Called between two frames. The next frame is due at `nextFrameTime`, but starts when this function
  /// returns. By default, sleeps until it is due.
  virtual void OnIdle(std::chrono::steady_clock::time_point nextFrameTime);
};

struct FrameLoopOptions {
  /// Maximum frame rate.
  float framesPerSecond = 30;
  /// A fixed time step that replaces the measured frame time. The loop then runs as fast as it can.
  std::optional<float> fixedTimeStep;
};

/// Polls the input, calls the listener and presents the image, until the window closes or `Stop` is called.
class FrameLoop {
 public:
  explicit FrameLoop(Window& window, FrameLoopOptions options = {}) : window(window), options(options) {}

  void Run(FrameListener& listener);
  /// Runs at most `count` frames. For tests and recordings.
  void RunFrames(FrameListener& listener, int count);
  /// Ends the loop after the current frame. The listener may call this.
  void Stop() { stopped = true; }

 private:
  using Time = std::chrono::steady_clock::time_point;

  void RunFrame(FrameListener& listener);
  void RunFrameAndWaitForNext(FrameListener& listener);
  float SecondsSinceLastFrame(Time now) const;
  void ScheduleNextFrame(Time startOfThisFrame);
  void SetPaused(bool shouldPause, FrameListener& listener);

  Window& window;
  FrameLoopOptions options;
  bool stopped = false;
  bool paused = false;
  /// Start of the last frame. Empty before the first frame and after a pause.
  std::optional<Time> lastFrameTime;
  /// When the next frame is due. Empty before the first frame and after a pause.
  std::optional<Time> nextFrameTime;
};

}  // namespace Plotvane
