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

void FrameListener::OnIdle(std::chrono::steady_clock::time_point nextFrameTime) {
  std::this_thread::sleep_until(nextFrameTime);
}

void FrameLoop::Run(FrameListener& listener) {
  stopped = false;
  while (!stopped && !window.IsCloseRequested()) RunFrame(listener);
}

void FrameLoop::RunFrames(FrameListener& listener, int count) {
  stopped = false;
  for (int i = 0; i < count && !stopped && !window.IsCloseRequested(); ++i) RunFrame(listener);
}

// Handles input, then runs one frame, unless the application is paused.
void FrameLoop::RunFrame(FrameListener& listener) {
  window.PollInput();
  const bool shouldPause = window.IsPaused();
  if (shouldPause != paused) SetPaused(shouldPause, listener);
  if (paused) {
    std::this_thread::sleep_for(PausePollInterval);
  } else if (options.fixedTimeStep) {
    // The time step doesn't depend on the clock, so there is no need to wait between frames.
    listener.OnFrame(*options.fixedTimeStep);
    window.Present();
  } else {
    RunFrameAndWaitForNext(listener);
  }
}

// Pauses or resumes the loop.
void FrameLoop::SetPaused(bool shouldPause, FrameListener& listener) {
  paused = shouldPause;
  listener.OnPause(paused);
  lastFrameTime.reset();
  nextFrameTime.reset();
}

// Runs a frame, then waits until the next one is due.
void FrameLoop::RunFrameAndWaitForNext(FrameListener& listener) {
  const Time startTime = Time::clock::now();
  const float seconds = SecondsSinceLastFrame(startTime);
  lastFrameTime = startTime;
  listener.OnFrame(seconds);
  window.Present();

  ScheduleNextFrame(startTime);
  listener.OnIdle(*nextFrameTime);
}

float FrameLoop::SecondsSinceLastFrame(Time now) const {
  if (!lastFrameTime) return 1 / options.framesPerSecond;
  const std::chrono::duration<float> elapsed = now - *lastFrameTime;
  return std::min(elapsed.count(), MaxFrameSeconds);
}

void FrameLoop::ScheduleNextFrame(Time startOfThisFrame) {
  const std::chrono::duration<float> interval(1 / options.framesPerSecond);
  // If this frame started late, count from the time at which it was due. Otherwise, each late wake-up would
  // delay all following frames.
  const Time dueTime = nextFrameTime.value_or(startOfThisFrame);
  const Time intervalStart = std::min(dueTime, startOfThisFrame);
  // If this frame took longer than the interval, the next one is due immediately.
  nextFrameTime =
      std::max(intervalStart + std::chrono::duration_cast<Time::duration>(interval), Time::clock::now());
}

}  // namespace Plotvane
