#include <fstream>

#include <sys/resource.h>

#include "Pixels.h"
#include "TemporaryFolder.h"
#include "TestClips.h"
#include "platform/audio/AudioRecorder.h"
#include "platform/video/VideoClip.h"

namespace Plotvane {
namespace {

using namespace Testing;

const Pixel Red{255, 0, 0}, Green{0, 255, 0}, Blue{0, 0, 255};
constexpr double Frame = 0.05;

class VideoClipTest : public testing::Test {
 protected:
  void Open(const std::filesystem::path& file, bool loop) {
    clip = std::make_unique<VideoClip>(VideoClip::Output{window->GetGraphics(), mixer, true}, file, loop);
    clip->Update(0);
    ASSERT_TRUE(clip->IsPrepared());
  }

  /// Lets the clip run in frames of equal length.
  void Run(double seconds) {
    for (; seconds > Frame / 2; seconds -= Frame) {
      clip->Update(Frame);
      recorder.Advance(Frame);
    }
  }

  /// The colour in the middle of the upper or the lower half.
  Pixel Half(bool upper) {
    const Color c = window->GetGraphics().ReadTexel(clip->Texture(), {0.5F, upper ? 0.75F : 0.25F});
    const auto part = [](float value) { return static_cast<int>(std::lround(value * 255)); };
    return {part(c.r), part(c.g), part(c.b), part(c.a)};
  }

  /// How loud the last part of what was played is.
  double Loudness(double seconds) const {
    const auto& samples = recorder.Samples();
    const auto count = static_cast<std::size_t>(seconds * mixer.SampleRate()) * 2;
    double sum = 0;
    for (std::size_t i = samples.size() - count; i < samples.size(); ++i) sum += samples[i] * samples[i];
    return std::sqrt(sum / static_cast<double>(count));
  }

  TemporaryFolder folder;
  Window* window = SharedWindow(16, 16);
  AudioMixer mixer;
  AudioRecorder recorder{mixer};
  std::unique_ptr<VideoClip> clip;
};

TEST_F(VideoClipTest, ShowsPicturesOfAnySizeInTheirTime) {
  const auto file = folder.path / "clip.webm";
  MakeClip(file, TwoColorClip(71, 49, 0.6, 0.3) + " -c:v libvpx-vp9 -b:v 1M");
  Open(file, false);
  EXPECT_EQ(clip->Texture()->Width(), 71);
  EXPECT_EQ(clip->Texture()->Height(), 49);
  EXPECT_THAT(Half(true), IsColor(Red, 12));
  EXPECT_THAT(Half(false), IsColor(Blue, 12));

  Run(1);
  EXPECT_THAT(Half(true), IsColor(Red, 12)) << "it does not play yet";
  clip->Play();
  Run(0.25);
  EXPECT_THAT(Half(true), IsColor(Red, 12));
  const TexturePtr texture = clip->Texture();
  Run(0.1);
  EXPECT_THAT(Half(true), IsColor(Green, 12));
  EXPECT_EQ(clip->Texture(), texture) << "one texture for all pictures";
  Run(2);
  EXPECT_THAT(Half(true), IsColor(Green, 12)) << "the last picture stays";
  clip->Rewind();
  Run(0.1);
  EXPECT_THAT(Half(true), IsColor(Red, 12));
}

TEST_F(VideoClipTest, FallsBehindRatherThanHoldingUpFrames) {
  const auto file = folder.path / "clip.mp4";
  MakeClip(file, TwoColorClip(70, 50, 1, 0.5) + " -pix_fmt yuv420p");
  clip = std::make_unique<VideoClip>(VideoClip::Output{window->GetGraphics(), mixer, false}, file, false);
  clip->Play();
  // Frames come faster than anybody decodes: no picture is left out for it.
  while (!clip->IsPrepared()) clip->Update(Frame);
  EXPECT_THAT(Half(true), IsColor(Red, 12));
  int frames = 0;
  for (; Half(true).g < 200 && frames < 1000000; ++frames) clip->Update(Frame);
  EXPECT_GE(frames, 10);
  EXPECT_THAT(Half(true), IsColor(Green, 12));
}

TEST_F(VideoClipTest, LoopsAndStandsStillWhilePaused) {
  const auto file = folder.path / "clip.mp4";
  MakeClip(file, TwoColorClip(70, 50, 0.6, 0.3) + " -pix_fmt yuv420p");
  Open(file, true);
  clip->Play();
  for (int round = 0; round < 3; ++round) {
    Run(0.15);
    EXPECT_THAT(Half(true), IsColor(Red, 12)) << round;
    Run(0.3);
    EXPECT_THAT(Half(true), IsColor(Green, 12)) << round;
    clip->Pause();
    Run(0.35);
    EXPECT_THAT(Half(true), IsColor(Green, 12)) << round;
    clip->Play();
    Run(0.15);
  }
}

TEST_F(VideoClipTest, SoundFollowsThePictures) {
  // A tone in the first half of each round.
  const auto file = folder.path / "clip.mp4";
  MakeClip(file, TwoColorClip(70, 50, 1, 0.5) + " -f lavfi -i sine=440:r=44100:d=0.5 -pix_fmt yuv420p");
  Open(file, true);
  Run(0.3);
  EXPECT_EQ(Loudness(0.3), 0) << "it does not play yet";
  clip->Play();
  for (int round = 0; round < 3; ++round) {
    Run(0.4);
    EXPECT_NEAR(Loudness(0.3), 0.088, 0.01) << round;
    Run(0.4);
    EXPECT_LT(Loudness(0.2), 0.001) << round;
    Run(0.2);
  }
  mixer.SetMasterLevel(-100);
  clip->SetVolume(0.5);
  Run(0.3);
  EXPECT_NEAR(Loudness(0.2), 0.044, 0.005) << "its own volume counts, not the master level";
  clip->Pause();
  Run(0.3);
  EXPECT_LT(Loudness(0.2), 0.001);
}

TEST_F(VideoClipTest, TheSoundOfALoopHasNoSeams) {
  for (const auto& [name, codec] : {std::pair{"clip.mp4", "aac"}, {"clip.webm", "libopus"}}) {
    const auto file = folder.path / name;
    // The tone fits into a round.
    MakeClip(file, TwoColorClip(70, 50, 1, 0.5) + " -f lavfi -i sine=440:r=44100:d=1 -pix_fmt yuv420p -c:a " +
                       codec);
    Open(file, true);
    clip->Play();
    const std::size_t start = recorder.Samples().size() + static_cast<std::size_t>(mixer.SampleRate() / 5);
    Run(3.5);
    int silent = 0, longest = 0;
    float steepest = 0;
    for (std::size_t i = start; i < recorder.Samples().size(); i += 2) {
      const float sample = recorder.Samples()[i];
      silent = std::abs(sample) < 0.01F ? silent + 1 : 0;
      longest = std::max(longest, silent);
      steepest = std::max(steepest, std::abs(sample - recorder.Samples()[i - 2]));
    }
    EXPECT_LT(longest, 20) << name;
    EXPECT_LT(steepest, 0.02F) << name;
  }
}

/// The clip as if it had that many pictures: its tables say so.
std::string WithPictures(std::string clip, std::uint32_t count) {
  const auto write = [&](const char* table, std::size_t place, std::uint32_t value) {
    const std::size_t at = clip.find(table) + place;
    for (std::size_t i = 0; i < 4; ++i) clip[at + i] = static_cast<char>(value >> (24 - 8 * i));
  };
  write("stsz", 8, 1);
  write("stsz", 12, count);
  write("stsc", 16, count);
  write("stts", 12, count);
  return clip;
}

long MostMegabytes() {
  rusage use{};
  getrusage(RUSAGE_SELF, &use);
  return use.ru_maxrss / 1024;
}

TEST_F(VideoClipTest, DamagedClipsSayWhyTheyShowNothing) {
  const auto whole = folder.path / "clip.mp4";
  MakeClip(whole, TwoColorClip(70, 50, 1, 0.5) + " -pix_fmt yuv420p -movflags faststart");
  std::ifstream in(whole, std::ios::binary);
  const std::string clipBytes{std::istreambuf_iterator<char>(in), {}};
  const std::size_t pictures = clipBytes.find("mdat") + 4;

  const auto open = [&](const std::string& name, const std::string& bytes) {
    std::ofstream(folder.path / name, std::ios::binary) << bytes;
    Open(folder.path / name, true);
    clip->Play();
    Run(0.2);
  };
  const std::pair<const char*, std::string> damaged[] = {
      {"empty.mp4", ""},
      {"text.mp4", "This is no clip."},
      {"list.mp4", "#EXTM3U\n#EXTINF:1,\nclip.mp4\n"},
      {"header.mp4", clipBytes.substr(0, pictures)},
      {"half header.mp4", clipBytes.substr(0, pictures / 2)},
      {"endless.mp4", WithPictures(clipBytes, 25'000'000)},
      {"noise.mp4", clipBytes.substr(0, pictures) + std::string(clipBytes.size() - pictures, '\xa5')},
  };
  const long before = MostMegabytes();
  for (const auto& [name, bytes] : damaged) {
    open(name, bytes);
    EXPECT_FALSE(clip->Texture()) << name;
    EXPECT_NE(clip->Error(), "") << name;
  }
  EXPECT_LT(MostMegabytes(), before + 300);
  Open(folder.path / "missing.mp4", false);
  EXPECT_NE(clip->Error(), "");
  Open(folder.path, false);
  EXPECT_NE(clip->Error(), "");

  // What is there of a clip that breaks off is shown.
  open("cut.mp4", clipBytes.substr(0, clipBytes.size() - 60));
  EXPECT_TRUE(clip->Texture());
  EXPECT_EQ(clip->Error(), "");
}

}  // namespace
}  // namespace Plotvane
