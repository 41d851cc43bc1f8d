#include "media/Media.h"

#include <chrono>

namespace Plotvane {

Media::~Media() {
  working.Stop();
}

void Media::RunSoon(std::function<void()> work) {
  waiting.push_back(std::move(work));
  if (working.IsDone()) working = scheduler.Start(WorkOff(*this));
}

Task<> Media::WorkOff(Media& media) {
  using Clock = std::chrono::steady_clock;
  constexpr std::chrono::milliseconds share{8};
  while (!media.waiting.empty()) {
    co_await media.scheduler.NextFrame();
    const auto start = Clock::now();
    while (!media.waiting.empty() && Clock::now() - start < share) {
      const auto work = std::move(media.waiting.front());
      media.waiting.pop_front();
      work();
    }
  }
}

}  // namespace Plotvane
