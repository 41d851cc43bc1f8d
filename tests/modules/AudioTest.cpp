#include <cmath>
#include <complex>
#include <fstream>
#include <functional>
#include <numbers>

#include <gmock/gmock.h>
#include <sndfile.h>

#include "RunFramesUntil.h"
#include "TemporaryFolder.h"
#include "base/Log.h"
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

constexpr int Rate = AudioMixer::DefaultSampleRate, FramesPerSecond = 30,
              FrameSamples = Rate / FramesPerSecond;
constexpr float Loudness = 0.15f;

// One pitch for each kind of sound. They are multiples of the frame rate, so that the level of each can be
// read from the sound of a single frame without the others leaking in.
constexpr int Wind = 120, Song = 240, OtherSong = 360, Bell = 960, Voice = 1500;

template <class Kind>
std::shared_ptr<Kind> At(float startTime, const std::string& name = "", float fadeTime = 0) {
  auto command = std::make_shared<Kind>();
  command->startTime = startTime;
  if constexpr (requires { command->name; }) command->name = name;
  if constexpr (requires { command->fadeTime; }) command->fadeTime = fadeTime;
  return command;
}

/// A story told in sounds, played frame by frame and recorded.
class AudioTest : public testing::Test {
 protected:
  AudioTest() {
    WriteTone("wind.wav", Wind, 0.5);
    WriteTone("song.ogg", Song, 1.1);
    WriteTone("other.wav", OtherSong, 0.7);
    WriteTone("bell.wav", Bell, 0.25);
    WriteTone("voice.wav", Voice, 0.5);
    std::ofstream(folder.path / "damaged.ogg") << "OggS, but nothing more of it";
    engine.RegisterModule(std::make_shared<General>(engine));
    engine.RegisterModule(audio);
  }
  ~AudioTest() override { Log::SetSink(before); }

  void WriteTone(const std::string& name, int hertz, double seconds) {
    SF_INFO info{.samplerate = Rate, .channels = 1, .format = SF_FORMAT_WAV | SF_FORMAT_PCM_16};
    if (name.ends_with(".ogg")) info.format = SF_FORMAT_OGG | SF_FORMAT_VORBIS;
    std::vector<float> samples(static_cast<std::size_t>(seconds * Rate));
    for (std::size_t i = 0; i < samples.size(); ++i) {
      samples[i] =
          Loudness * std::sin(2 * std::numbers::pi_v<float> * static_cast<float>(hertz * i % Rate) / Rate);
    }
    SNDFILE* file = sf_open((folder.path / name).c_str(), SFM_WRITE, &info);
    ASSERT_TRUE(file);
    sf_write_float(file, samples.data(), static_cast<sf_count_t>(samples.size()));
    sf_close(file);
  }

  void Start(std::vector<std::vector<CommandPtr>> states) {
    auto chapter = std::make_shared<Chapter>();
    for (std::size_t i = 0; i < states.size(); ++i) {
      chapter->states.push_back({std::to_string(i), std::move(states[i])});
    }
    engine.SetChapter(chapter);
    WaitForFiles();
    engine.Load(std::nullopt);
  }

  void WaitForFiles() {
    ASSERT_TRUE(RunFramesUntil(
        scheduler, [&] { return !engine.IsPreparing(); }, 0));
  }

  void Play(double seconds) {
    for (int i = 0; i < seconds * FramesPerSecond; ++i) {
      WaitForFiles();
      engine.StepFrame({.seconds = 1.0f / FramesPerSecond});
      recorder.Advance(1.0 / FramesPerSecond);
    }
  }

  int Now() const { return static_cast<int>(recorder.Samples().size() / 2 / FrameSamples); }

  /// How loud one pitch was in a frame: 1 when it played at full volume.
  float Level(int hertz, int frame) const {
    std::complex<double> sum;
    for (int i = 0; i < FrameSamples; ++i) {
      sum += std::polar<double>(recorder.Samples()[static_cast<std::size_t>(2 * (frame * FrameSamples + i))],
                                2 * std::numbers::pi * hertz * i / Rate);
    }
    return static_cast<float>(2 * std::abs(sum) / FrameSamples / Loudness);
  }

  /// The first frame, counted from another one, in which a pitch is louder or softer than a level.
  int When(int hertz, int from, std::function<bool(float)> holds) const {
    while (from < Now() && !holds(Level(hertz, from))) ++from;
    return from;
  }
  int Rises(int hertz, int from = 0) const {
    return When(hertz, from, [](float level) { return level > 0.5f; });
  }
  int Falls(int hertz, int from) const {
    return When(hertz, from, [](float level) { return level < 0.98f; });
  }

  void ExpectLevel(int hertz, int from, int to, float level) const {
    for (int frame = from; frame < to; ++frame) {
      ASSERT_NEAR(Level(hertz, frame), level, 0.04f) << hertz << " Hz in frame " << frame;
    }
  }

  /// The volume is the cube of a level that moves evenly from 0 to 1, or back, in this time.
  void ExpectFade(int hertz, int from, double seconds, bool up) const {
    const int frames = static_cast<int>(seconds * FramesPerSecond);
    for (int i = 0; i < frames; ++i) {
      const float level = static_cast<float>(up ? i + 0.5f : frames - i - 0.5f) / static_cast<float>(frames);
      ASSERT_NEAR(Level(hertz, from + i), level * level * level, 0.07f) << hertz << " Hz, step " << i;
    }
  }

  /// A click bends the curve of the sound more than its tones and their natural ends do.
  void ExpectNoClick() const {
    const auto& samples = recorder.Samples();
    for (std::size_t i = 4; i < samples.size(); i += 2) {
      ASSERT_LT(std::abs(samples[i] - 2 * samples[i - 2] + samples[i - 4]), 0.03f)
          << "frame " << i / 2 / FrameSamples;
    }
  }

  TemporaryFolder folder;
  std::vector<std::string> log;
  Log::Sink before = Log::SetSink([this](Log::Level, std::string_view text) { log.emplace_back(text); });
  Scheduler scheduler;
  Workers workers{scheduler, 2};
  FileSystemResourceProvider provider{folder.path};
  AudioMixer mixer;
  AudioRecorder recorder{mixer};
  Media media{provider, scheduler, workers, mixer, nullptr};
  Engine engine;
  std::shared_ptr<Audio> audio = std::make_shared<Audio>(engine, media);
};

TEST_F(AudioTest, AChapterSoundsAsWritten) {
  auto jump = At<Commands::Jump>(3);
  jump->nextID = "1";
  Start({{At<PlayBGM>(0, "song.ogg"), At<PlayAmbient>(0, "wind.wav", 2), At<PlaySFX>(1, "bell.wav"),
          At<PlayVoice>(2, "voice.wav"), jump},
         {At<PlayBGM>(0, "song.ogg", 1), At<PlayBGM>(1, "other.wav", 2), At<PlaySFX>(2, "missing.wav"),
          At<PlayVoice>(2, "damaged.ogg"), At<PlayBGM>(4, "missing.ogg", 2)}});
  Play(9);
  recorder.Save(testing::TempDir() + "chapter.wav");

  // Two frames of stillness follow the start of a state, and its clock counts whole milliseconds.
  constexpr int second = FramesPerSecond, slack = 3;
  EXPECT_EQ(Rises(Song), 0);
  ExpectFade(Wind, 0, 1, true);
  for (const auto& [pitch, start, length] : {std::tuple{Bell, 1, 7}, std::tuple{Voice, 2, 15}}) {
    const int first = Rises(pitch);
    EXPECT_NEAR(first, start * second, slack);
    ExpectLevel(pitch, 0, first, 0);
    ExpectLevel(pitch, first + 1, first + length, 1);
    ExpectLevel(pitch, first + length + 1, Now(), 0);
  }
  const int change = Falls(Wind, second + 1);
  EXPECT_NEAR(change, 3 * second, slack);
  ExpectLevel(Wind, change + 1, Now(), 0);

  // The song goes on over the change of state, until the other one takes over.
  const int fall = Falls(Song, 1);
  EXPECT_NEAR(fall, change + second, slack);
  ExpectLevel(Song, 1, fall, 1);
  ExpectFade(Song, fall, 1, false);
  ExpectLevel(Song, fall + second, Now(), 0);
  const int steady = When(OtherSong, fall, [](float level) { return level > 0.99f; });
  EXPECT_NEAR(steady, fall + 2 * second, slack);
  ExpectFade(OtherSong, steady - second, 1, true);
  // A song that is not there ends the one that is, in half the time.
  ExpectFade(OtherSong, Falls(OtherSong, steady), 1, false);
  ExpectLevel(OtherSong, Now() - second / 2, Now(), 0);

  ExpectNoClick();
  EXPECT_THAT(log, testing::UnorderedElementsAre(HasSubstr("missing.wav"), HasSubstr("missing.ogg"),
                                                 HasSubstr("damaged.ogg")));
}

TEST_F(AudioTest, ABranchThatIsNotTakenIsSilent) {
  const auto branch = At<Commands::Condition>(0);
  branch->condition = "n == 1", branch->nextID = "left", branch->elseID = "right";
  const auto voice = At<PlayVoice>(0, "voice.wav");
  voice->id = "left";
  const auto right = At<PlayAmbient>(0, "wind.wav");
  right->id = "right";
  Start({{branch, voice, At<PlaySFX>(0, "bell.wav"), At<PlayBGM>(0, "song.ogg"), At<Commands::Jump>(0),
          right}});
  Play(0.5);
  ExpectLevel(Voice, 0, Now(), 0);
  ExpectLevel(Bell, 0, Now(), 0);
  ExpectLevel(Song, 1, Now(), 1);
}

TEST_F(AudioTest, LoopsAcrossStates) {
  const auto jumpTo = [](float time, const std::string& state) {
    auto jump = At<Commands::Jump>(time);
    jump->nextID = state;
    return jump;
  };
  // The second state starts the song late: it stops, and comes back from its beginning at full volume. The
  // third cuts a fade to silence short, and the last knows nothing of the song, but lets such a fade end.
  Start({{At<PlayBGM>(0, "song.ogg"), jumpTo(1, "1")},
         {At<PlayBGM>(0.5f, "song.ogg", 1), jumpTo(1, "2")},
         {At<PlayBGM>(0, "song.ogg"), At<StopBGM>(0.1f, "", 4), At<PlayBGM>(2, "song.ogg", 2),
          At<StopBGM>(4, "", 2), jumpTo(5, "3")},
         {}});
  Play(10);
  constexpr int second = FramesPerSecond, slack = 4;
  const int stop = Falls(Song, 1), again = Rises(Song, stop + 1);
  EXPECT_NEAR(stop, second, slack);
  EXPECT_NEAR(again, stop + second / 2, slack);
  ExpectLevel(Song, stop + 1, again, 0);
  const int fade = Falls(Song, again + 1), low = When(Song, fade, [](float level) { return level < 0.16f; });
  EXPECT_NEAR(fade, again + 0.6 * second, 2 * slack);
  EXPECT_NEAR(low, fade + 1.9 * second, slack);  // the cube of a half is an eighth
  const int full = When(Song, low, [](float level) { return level > 0.99f; });
  EXPECT_NEAR(full, low + second, 2 * slack);
  ExpectFade(Song, Falls(Song, full + 1), 2, false);
  ExpectNoClick();
}

TEST_F(AudioTest, VolumePauseAndReset) {
  float heard = 0;
  audio->onMainVolumeChanged = [&](float volume) { heard = volume; };
  Start({{At<PlayBGM>(0, "song.ogg"), At<PlaySFX>(0.1f, "voice.wav"), At<PlaySFX>(0.1f, "voice.wav")}});
  audio->ApplyPlaybackSettings({.mainVolume = 0.5f});
  Play(0.3);
  ExpectLevel(Song, 3, Now(), 0.5f);
  ExpectLevel(Voice, 6, Now(), 1);  // two of them
  audio->ApplyPlaybackSettings({.mainVolume = 1.5f});
  EXPECT_EQ(heard, 1.5f);
  Engine::PauseLock off = engine.PauseEngine();
  Play(1);
  ExpectLevel(Voice, Now() - 20, Now(), 0);
  off.reset();
  Play(0.1);
  ExpectLevel(Song, Now() - 2, Now(), 1);
  ExpectLevel(Voice, Now() - 2, Now(), 2);
  engine.Reset();
  Play(0.2);
  ExpectLevel(Song, Now() - 2, Now(), 0);
  ExpectLevel(Voice, Now() - 2, Now(), 0);
  ExpectNoClick();
}

}  // namespace
}  // namespace Plotvane
