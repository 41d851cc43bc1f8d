#pragma once

#include "LogRecorder.h"
#include "Pixels.h"
#include "RunFramesUntil.h"
#include "TemporaryFolder.h"
#include "TestClips.h"
#include "platform/audio/AudioRecorder.h"
#include "video/VideoPlayers.h"

namespace Plotvane::Testing {

/// Plays videos frame by frame without a screen.
class VideoTest : public testing::Test {
 protected:
  static constexpr double FrameSeconds = 0.05;

  void RunFor(double seconds, VideoPlayers& players) {
    const auto frameCount = std::lround(seconds / FrameSeconds);
    for (long i = 0; i < frameCount; ++i) {
      scheduler.Step(FrameSeconds);
      players.Update(FrameSeconds);
      recorder.Record(FrameSeconds);
    }
  }

  Pixel UpperHalfColor(const TexturePtr& texture) { return ReadColor(texture, {0.5F, 0.75F}); }
  Pixel LowerHalfColor(const TexturePtr& texture) { return ReadColor(texture, {0.5F, 0.25F}); }
  Pixel ReadColor(const TexturePtr& texture, Vec2 uv) {
    const Color c = window->GetGraphics().ReadTexel(texture, uv);
    const auto toByte = [](float channel) { return static_cast<int>(std::lround(channel * 255)); };
    return {toByte(c.r), toByte(c.g), toByte(c.b), toByte(c.a)};
  }

  LogRecorder log;
  TemporaryFolder folder;
  Window* window = SharedWindow(16, 16);
  Scheduler scheduler;
  Workers workers{scheduler};
  AudioMixer mixer;
  AudioRecorder recorder{mixer};
  VideoPlayers::Dependencies dependencies{.output = {window->GetGraphics(), mixer, workers, true},
                                          .cacheFolder = folder.path / "cache"};
};

const Pixel Red{255, 0, 0}, Green{0, 255, 0}, Blue{0, 0, 255};

}  // namespace Plotvane::Testing
