#include "platform/window/FrameLoop.h"

#include <algorithm>
#include <thread>

#include "platform/window/Window.h"

namespace Plotvane {

namespace {

/// After a stall the story goes on where it was instead of leaping ahead.
constexpr float LongestFrame = 0.333f;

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

void FrameLoop::RunFrame(FrameListener& listener) {
  window.PollInput();
  if (window.IsPaused() != paused) {
    paused = window.IsPaused();
    listener.OnPause(paused);
    lastFrame.reset();
  }
  if (paused) {
    std::this_thread::sleep_for(std::chrono::milliseconds(50));
    return;
  }

  const float usualSeconds = 1 / options.framesPerSecond;
  float seconds = options.fixedSeconds.value_or(usualSeconds);
  if (!options.fixedSeconds) {
    const auto now = Time::clock::now();
    if (lastFrame) {
      seconds = std::min(std::chrono::duration<float>(now - *lastFrame).count(), LongestFrame);
      nextFrame = std::min(nextFrame, now);  // nobody may have wanted to rest until then
    } else {
      nextFrame = now;
    }
    lastFrame = now;
  }

  listener.OnFrame(seconds);
  window.Present();

  if (!options.fixedSeconds) {
    // Due times follow one another, so that a late wake-up does not slow down the rest. After a frame that
    // took too long they start anew.
    const auto interval =
        std::chrono::duration_cast<Time::duration>(std::chrono::duration<float>(usualSeconds));
    nextFrame = std::max(nextFrame + interval, Time::clock::now());
    listener.OnIdle(nextFrame);
  }
}

}  // namespace Plotvane
