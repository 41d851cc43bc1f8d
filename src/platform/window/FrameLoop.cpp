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
  while (!stopped && !window.IsCloseRequested()) RunFrame(listener);
}

void FrameLoop::RunFrames(FrameListener& listener, int count) {
  stopped = false;
  for (int i = 0; i < count && !stopped && !window.IsCloseRequested(); ++i) RunFrame(listener);
}

// Handles input, then runs one frame, unless the application is paused.
void FrameLoop::RunFrame(FrameListener& listener) {
  window.PollInput();
  UpdatePausedState(listener);
  if (paused) {
    std::this_thread::sleep_for(PausePollInterval);
  } else if (options.fixedSeconds) {
    listener.OnFrame(*options.fixedSeconds);
    window.Present();
  } else {
    RunFrameInRealTime(listener);
  }
}

void FrameLoop::UpdatePausedState(FrameListener& listener) {
  if (window.IsPaused() == paused) return;
  paused = window.IsPaused();
  listener.OnPause(paused);
  lastFrameTime.reset();
}

// Runs a frame with the time that has passed since the last one, and then waits until the next one is due.
void FrameLoop::RunFrameInRealTime(FrameListener& listener) {
  const float intervalSeconds = 1 / options.framesPerSecond;
  const auto interval =
      std::chrono::duration_cast<Time::duration>(std::chrono::duration<float>(intervalSeconds));
  const Time startTime = Time::clock::now();
  float seconds = intervalSeconds;
  Time intervalStart = startTime;
  if (lastFrameTime) {
    seconds = std::min(std::chrono::duration<float>(startTime - *lastFrameTime).count(), MaxFrameSeconds);
    // The interval to the next frame begins when this one was due: otherwise, each late wake-up would delay
    // all following frames. If `OnIdle` has returned early, it begins now.
    intervalStart = std::min(nextFrameTime, startTime);
  }
  lastFrameTime = startTime;

  listener.OnFrame(seconds);
  window.Present();

  // If the frame took longer than the interval, the next one is due immediately.
  nextFrameTime = std::max(intervalStart + interval, Time::clock::now());
  listener.OnIdle(nextFrameTime);  // waits until then
}

}  // namespace Plotvane
