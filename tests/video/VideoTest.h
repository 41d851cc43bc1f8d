#pragma once

#include <string>
#include <vector>

#include "Pixels.h"
#include "RunFramesUntil.h"
#include "TemporaryFolder.h"
#include "TestClips.h"
#include "base/Log.h"
#include "platform/audio/AudioRecorder.h"
#include "video/VideoPlayers.h"

namespace Plotvane::Testing {

/// Plays videos without a screen, frame by frame, and keeps what the log says.
class VideoTest : public testing::Test {
 protected:
  static constexpr double Frame = 0.05;

  VideoTest() {
    Log::SetSink([this](Log::Level level, std::string_view line) {
      if (level != Log::Level::Info) problems.emplace_back(line);
    });
  }
  ~VideoTest() override { Log::SetSink({}); }

  void Run(VideoPlayers& players, double seconds) {
    for (; seconds > Frame / 2; seconds -= Frame) {
      scheduler.Step(Frame);
      players.Update(Frame);
      recorder.Advance(Frame);
    }
  }

  /// The color at the center of the upper or the lower half.
  Pixel HalfColor(const TexturePtr& texture, bool upper) {
    const Color c = window->GetGraphics().ReadTexel(texture, {0.5F, upper ? 0.75F : 0.25F});
    const auto part = [](float value) { return static_cast<int>(std::lround(value * 255)); };
    return {part(c.r), part(c.g), part(c.b), part(c.a)};
  }

  TemporaryFolder folder;
  Window* window = SharedWindow(16, 16);
  Scheduler scheduler;
  AudioMixer mixer;
  AudioRecorder recorder{mixer};
  VideoPlayers::Dependencies dependencies{.output = {window->GetGraphics(), mixer, true},
                                          .cacheFolder = folder.path / "cache"};
  std::vector<std::string> problems;
};

const Pixel Red{255, 0, 0}, Green{0, 255, 0}, Blue{0, 0, 255};

}  // namespace Plotvane::Testing
