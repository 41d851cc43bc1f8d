#include "platform/window/FrameLoop.h"

#include <algorithm>
#include <thread>

#include "platform/window/Window.h"

namespace Plotvane {

namespace {

/// Limits the time step: after a long interruption, the story continues where it was instead of skipping
/// ahead.
constexpr float MaxFrameSeconds = 0.333f;

/// How often a paused application checks whether it can continue.
constexpr std::chrono::milliseconds PausePollInterval(50);

}  // namespace

void FrameListener::OnIdle(std::chrono::steady_clock::time_point until) {
  std::this_thread::sleep_until(until);
}

void FrameLoop::Run(FrameListener& listener) {
  stopped = false;
  while (!stopped && !window.WantsToClose()) RunFrame(listener);
}

void FrameLoop::RunFrames(FrameListener& listener, int count) {
  stopped = false;
  for (int i = 0; i < count && !stopped && !window.WantsToClose(); ++i) RunFrame(listener);
}

// Handles input, then runs one frame, unless the application is paused.
void FrameLoop::RunFrame(FrameListener& listener) {
  window.PollInput();
  UpdatePause(listener);
  if (paused) {
    std::this_thread::sleep_for(PausePollInterval);
  } else if (options.fixedSeconds) {
    listener.OnFrame(*options.fixedSeconds);
    window.Present();
  } else {
    RunTimedFrame(listener);
  }
}

void FrameLoop::UpdatePause(FrameListener& listener) {
  if (window.IsPaused() == paused) return;
  paused = window.IsPaused();
  listener.OnPause(paused);
  lastFrame.reset();
}

// Runs a frame with the time that has passed since the last one, and then waits until the next one is due.
void FrameLoop::RunTimedFrame(FrameListener& listener) {
  const float intervalSeconds = 1 / options.framesPerSecond;
  const auto interval =
      std::chrono::duration_cast<Time::duration>(std::chrono::duration<float>(intervalSeconds));
  const Time startTime = Time::clock::now();
  float seconds = intervalSeconds;
  Time dueTime = startTime;
  if (lastFrame) {
    seconds = std::min(std::chrono::duration<float>(startTime - *lastFrame).count(), MaxFrameSeconds);
    // The frame may start before it was due, because `OnIdle` can return early.
    dueTime = std::min(nextFrame, startTime);
  }
  lastFrame = startTime;

  listener.OnFrame(seconds);
  window.Present();

  // Count from the time at which this frame was due, not from its start: otherwise each late wake-up would
  // delay all following frames. If the frame took longer than the interval, the next one is due immediately.
  nextFrame = std::max(dueTime + interval, Time::clock::now());
  listener.OnIdle(nextFrame);
}

}  // namespace Plotvane
