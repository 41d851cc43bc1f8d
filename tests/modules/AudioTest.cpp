#include <cmath>
#include <complex>
#include <fstream>
#include <functional>
#include <numbers>

#include <gmock/gmock.h>
#include <sndfile.h>

#include "LogRecorder.h"
#include "RunFramesUntil.h"
#include "TemporaryFolder.h"
#include "engine/Engine.h"
#include "modules/Audio.h"
#include "modules/General.h"
#include "platform/audio/AudioRecorder.h"
#include "resources/FileSystemResourceProvider.h"
#include "story/PlaybackSettings.h"
#include "story/commands/Audio.h"
#include "story/commands/General.h"

namespace Plotvane {
namespace {

using namespace Commands::Audio;
using testing::HasSubstr;

constexpr int SampleRate = AudioMixer::DefaultSampleRate;
constexpr int FramesPerSecond = 30;
constexpr int SamplesPerFrame = SampleRate / FramesPerSecond;
constexpr float Amplitude = 0.15f;

// Frequencies of the test sounds, in Hz. All are multiples of the frame rate. A Fourier transform of a single
// frame can therefore measure each of them without influence from the others.
constexpr int Wind = 120, Song = 240, OtherSong = 360, Bell = 960, Voice = 1500;

template <class Kind>
std::shared_ptr<Kind> MakeCommand(float startSeconds, const std::string& name = "", float fadeTime = 0) {
  auto command = std::make_shared<Kind>();
  command->startTime = startSeconds;
  if constexpr (requires { command->name; }) command->name = name;
  if constexpr (requires { command->fadeTime; }) command->fadeTime = fadeTime;
  return command;
}

/// Plays a story frame by frame and records its sound.
class AudioTest : public testing::Test {
 protected:
  AudioTest() {
    WriteTone("wind.wav", Wind, 0.5);
    WriteTone("song.ogg", Song, 1.1);
    WriteTone("other.wav", OtherSong, 0.7);
    WriteTone("bell.wav", Bell, 0.25);
    WriteTone("voice.wav", Voice, 0.5);
    std::ofstream(folder.path / "corrupt.ogg") << "OggS, but nothing more of it";
    engine.RegisterModule(std::make_shared<General>(engine));
    engine.RegisterModule(audio);
  }

  void WriteTone(const std::string& name, int frequency, double seconds) {
    SF_INFO info{.samplerate = SampleRate, .channels = 1, .format = SF_FORMAT_WAV | SF_FORMAT_PCM_16};
    if (name.ends_with(".ogg")) info.format = SF_FORMAT_OGG | SF_FORMAT_VORBIS;
    std::vector<float> samples(static_cast<std::size_t>(seconds * SampleRate));
    for (std::size_t i = 0; i < samples.size(); ++i) {
      const float periods = static_cast<float>(frequency * i % SampleRate) / SampleRate;
      samples[i] = Amplitude * std::sin(2 * std::numbers::pi_v<float> * periods);
    }
    SNDFILE* file = sf_open((folder.path / name).c_str(), SFM_WRITE, &info);
    ASSERT_TRUE(file);
    sf_write_float(file, samples.data(), static_cast<sf_count_t>(samples.size()));
    sf_close(file);
  }

  void StartStory(std::vector<std::vector<CommandPtr>> states) {
    auto chapter = std::make_shared<Chapter>();
    for (std::size_t i = 0; i < states.size(); ++i) {
      chapter->states.push_back({std::to_string(i), std::move(states[i])});
    }
    engine.SetChapter(chapter);
    WaitForPreparation();
    engine.Load(std::nullopt);
  }

  void WaitForPreparation() {
    ASSERT_TRUE(RunFramesUntil(
        scheduler, [&] { return !engine.IsPreparing(); }, 0));
  }

  void Play(double seconds) {
    for (int i = 0; i < seconds * FramesPerSecond; ++i) {
      WaitForPreparation();
      engine.StepFrame({.seconds = 1.0f / FramesPerSecond});
      recorder.Record(1.0 / FramesPerSecond);
    }
  }

  /// Number of frames that have been recorded.
  int FrameCount() const { return static_cast<int>(recorder.Samples().size() / 2 / SamplesPerFrame); }

  /// Returns the volume of one test sound in a frame: 1 if it played at full volume.
  float VolumeOf(int frequency, int frame) const {
    std::complex<double> sum;
    for (int i = 0; i < SamplesPerFrame; ++i) {
      const auto leftSample = static_cast<std::size_t>(2 * (frame * SamplesPerFrame + i));
      const double angle = 2 * std::numbers::pi * frequency * i / SampleRate;
      sum += std::polar(1.0, angle) * static_cast<double>(recorder.Samples()[leftSample]);
    }
    return static_cast<float>(2 * std::abs(sum) / SamplesPerFrame / Amplitude);
  }

  /// Returns the first frame, beginning with `from`, in which the volume of a sound fulfills a condition.
  int FindFrame(int frequency, int from, std::function<bool(float)> isMatch) const {
    while (from < FrameCount() && !isMatch(VolumeOf(frequency, from))) ++from;
    return from;
  }
  int FindStart(int frequency, int from = 0) const {
    return FindFrame(frequency, from, [](float volume) { return volume > 0.5f; });
  }
  int FindDecrease(int frequency, int from) const {
    return FindFrame(frequency, from, [](float volume) { return volume < 0.98f; });
  }

  void ExpectVolume(int frequency, int from, int to, float volume) const {
    for (int frame = from; frame < to; ++frame) {
      ASSERT_NEAR(VolumeOf(frequency, frame), volume, 0.04f) << frequency << " Hz in frame " << frame;
    }
  }

  /// Expects a fade between 0 and full volume. The volume is the cube of a level that changes linearly.
  void ExpectFade(int frequency, int from, double seconds, bool isFadeIn) const {
    const int frames = static_cast<int>(seconds * FramesPerSecond);
    for (int i = 0; i < frames; ++i) {
      const float elapsed = static_cast<float>(i + 0.5f) / static_cast<float>(frames);
      const float level = isFadeIn ? elapsed : 1 - elapsed;
      ASSERT_NEAR(VolumeOf(frequency, from + i), level * level * level, 0.07f)
          << frequency << " Hz, frame " << i << " of the fade";
    }
  }

  /// Detects clicks by the second difference of the samples, which is larger for sudden jumps than for the
  /// test sounds.
  void ExpectNoClicks() const {
    const auto& samples = recorder.Samples();
    for (std::size_t i = 4; i < samples.size(); i += 2) {
      ASSERT_LT(std::abs(samples[i] - 2 * samples[i - 2] + samples[i - 4]), 0.03f)
          << "click in frame " << i / 2 / SamplesPerFrame;
    }
  }

  TemporaryFolder folder;
  LogRecorder log;
  Scheduler scheduler;
  Workers workers{scheduler, 2};
  FileSystemResourceProvider provider{folder.path};
  AudioMixer mixer;
  AudioRecorder recorder{mixer};
  Media media{provider, scheduler, workers, mixer, nullptr};
  Engine engine;
  std::shared_ptr<Audio> audio = std::make_shared<Audio>(engine, media);
};

TEST_F(AudioTest, PlaysAndFadesSoundsOnTime) {
  auto jump = MakeCommand<Commands::Jump>(3);
  jump->nextID = "1";
  StartStory({{MakeCommand<PlayBGM>(0, "song.ogg"), MakeCommand<PlayAmbient>(0, "wind.wav", 2),
               MakeCommand<PlaySFX>(1, "bell.wav"), MakeCommand<PlayVoice>(2, "voice.wav"), jump},
              {MakeCommand<PlayBGM>(0, "song.ogg", 1), MakeCommand<PlayBGM>(1, "other.wav", 2),
               MakeCommand<PlaySFX>(2, "missing.wav"), MakeCommand<PlayVoice>(2, "corrupt.ogg"),
               MakeCommand<PlayBGM>(4, "missing.ogg", 2)}});
  Play(9);
  recorder.Save(testing::TempDir() + "chapter.wav");

  // The clock stands still for two frames after the start of a state, and counts whole milliseconds.
  constexpr int second = FramesPerSecond, tolerance = 3;
  EXPECT_EQ(FindStart(Song), 0);
  ExpectFade(Wind, 0, 1, true);
  for (const auto& [frequency, startSecond, frames] : {std::tuple{Bell, 1, 7}, std::tuple{Voice, 2, 15}}) {
    const int start = FindStart(frequency);
    EXPECT_NEAR(start, startSecond * second, tolerance);
    ExpectVolume(frequency, 0, start, 0);
    ExpectVolume(frequency, start + 1, start + frames, 1);
    ExpectVolume(frequency, start + frames + 1, FrameCount(), 0);
  }
  const int secondState = FindDecrease(Wind, second + 1);
  EXPECT_NEAR(secondState, 3 * second, tolerance);
  ExpectVolume(Wind, secondState + 1, FrameCount(), 0);

  // The song continues in the second state until the other song replaces it.
  const int fadeOut = FindDecrease(Song, 1);
  EXPECT_NEAR(fadeOut, secondState + second, tolerance);
  ExpectVolume(Song, 1, fadeOut, 1);
  ExpectFade(Song, fadeOut, 1, false);
  ExpectVolume(Song, fadeOut + second, FrameCount(), 0);
  const int fullVolume = FindFrame(OtherSong, fadeOut, [](float volume) { return volume > 0.99f; });
  EXPECT_NEAR(fullVolume, fadeOut + 2 * second, tolerance);
  ExpectFade(OtherSong, fullVolume - second, 1, true);
  // Playing a missing song fades out the current one in half of the fade time.
  ExpectFade(OtherSong, FindDecrease(OtherSong, fullVolume), 1, false);
  ExpectVolume(OtherSong, FrameCount() - second / 2, FrameCount(), 0);

  ExpectNoClicks();
  EXPECT_THAT(log.messages, testing::UnorderedElementsAre(HasSubstr("missing.wav"), HasSubstr("missing.ogg"),
                                                          HasSubstr("corrupt.ogg")));
}

TEST_F(AudioTest, StoryJumpSkipsVoicesAndEffectsButStartsMusic) {
  const auto branch = MakeCommand<Commands::Condition>(0);
  branch->condition = "n == 1", branch->nextID = "left", branch->elseID = "right";
  const auto voice = MakeCommand<PlayVoice>(0, "voice.wav");
  voice->id = "left";
  const auto right = MakeCommand<PlayAmbient>(0, "wind.wav");
  right->id = "right";
  StartStory({{branch, voice, MakeCommand<PlaySFX>(0, "bell.wav"), MakeCommand<PlayBGM>(0, "song.ogg"),
               MakeCommand<Commands::Jump>(0), right}});
  Play(0.5);
  ExpectVolume(Voice, 0, FrameCount(), 0);
  ExpectVolume(Bell, 0, FrameCount(), 0);
  ExpectVolume(Song, 1, FrameCount(), 1);
}

TEST_F(AudioTest, StopsMusicThatNextStateDoesNotPlay) {
  const auto jumpTo = [](float time, const std::string& state) {
    auto jump = MakeCommand<Commands::Jump>(time);
    jump->nextID = state;
    return jump;
  };
  StartStory({{MakeCommand<PlayBGM>(0, "song.ogg"), jumpTo(1, "1")},
              // Starts the song late: it stops, then starts again at full volume.
              {MakeCommand<PlayBGM>(0.5f, "song.ogg", 1), jumpTo(1, "2")},
              // Interrupts a fade-out with a fade-in.
              {MakeCommand<PlayBGM>(0, "song.ogg"), MakeCommand<StopBGM>(0.1f, "", 4),
               MakeCommand<PlayBGM>(2, "song.ogg", 2), MakeCommand<StopBGM>(4, "", 2), jumpTo(5, "3")},
              // Doesn't mention the song: the fade-out continues.
              {}});
  Play(10);
  constexpr int second = FramesPerSecond, tolerance = 4;
  const int stop = FindDecrease(Song, 1);
  const int restart = FindStart(Song, stop + 1);
  EXPECT_NEAR(stop, second, tolerance);
  EXPECT_NEAR(restart, stop + second / 2, tolerance);
  ExpectVolume(Song, stop + 1, restart, 0);

  const int fadeOut = FindDecrease(Song, restart + 1);
  // After half of the fade, the level is 0.5 and the volume 0.125.
  const int halfLevel = FindFrame(Song, fadeOut, [](float volume) { return volume < 0.16f; });
  EXPECT_NEAR(fadeOut, restart + 0.6 * second, 2 * tolerance);
  EXPECT_NEAR(halfLevel, fadeOut + 1.9 * second, tolerance);
  const int fullVolume = FindFrame(Song, halfLevel, [](float volume) { return volume > 0.99f; });
  EXPECT_NEAR(fullVolume, halfLevel + second, 2 * tolerance);
  ExpectFade(Song, FindDecrease(Song, fullVolume + 1), 2, false);
  ExpectNoClicks();
}

TEST_F(AudioTest, VolumePauseAndResetAffectPlayingSounds) {
  float reportedVolume = 0;
  audio->onMainVolumeChanged = [&](float volume) { reportedVolume = volume; };
  // The second voice doubles the amplitude of the first.
  StartStory({{MakeCommand<PlayBGM>(0, "song.ogg"), MakeCommand<PlaySFX>(0.1f, "voice.wav"),
               MakeCommand<PlaySFX>(0.1f, "voice.wav")}});
  audio->ApplyPlaybackSettings({.mainVolume = 0.5f});
  Play(0.3);
  ExpectVolume(Song, 3, FrameCount(), 0.5f);
  ExpectVolume(Voice, 6, FrameCount(), 1);

  audio->ApplyPlaybackSettings({.mainVolume = 1.5f});
  EXPECT_EQ(reportedVolume, 1.5f);
  Engine::PauseLock pause = engine.PauseEngine();
  Play(1);
  ExpectVolume(Voice, FrameCount() - 20, FrameCount(), 0);
  pause.reset();
  Play(0.1);
  ExpectVolume(Song, FrameCount() - 2, FrameCount(), 1);
  ExpectVolume(Voice, FrameCount() - 2, FrameCount(), 2);

  engine.Reset();
  Play(0.2);
  ExpectVolume(Song, FrameCount() - 2, FrameCount(), 0);
  ExpectVolume(Voice, FrameCount() - 2, FrameCount(), 0);
  ExpectNoClicks();
}

}  // namespace
}  // namespace Plotvane
