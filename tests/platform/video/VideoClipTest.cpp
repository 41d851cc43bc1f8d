#include <chrono>
#include <fstream>
#include <thread>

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
constexpr double FrameSeconds = 0.05;
/// Encoding changes colors slightly.
constexpr int ColorTolerance = 12;

class VideoClipTest : public testing::Test {
 protected:
  /// Waits until the clip is loaded.
  void Open(const std::filesystem::path& file, bool loop) {
    const VideoClip::Output output{
        .graphics = window->GetGraphics(), .mixer = mixer, .workers = workers, .waitsForDecoder = true};
    clip = std::make_unique<VideoClip>(output, file, loop);
    clip->Update(0);
    ASSERT_TRUE(clip->IsPrepared());
  }

  /// Updates the clip and records its sound, as in a program that runs for this time.
  void Run(double seconds) {
    const auto frames = std::lround(seconds / FrameSeconds);
    for (long i = 0; i < frames; ++i) {
      clip->Update(FrameSeconds);
      recorder.Record(FrameSeconds);
    }
  }

  Pixel UpperHalfColor() { return ReadColor({0.5F, 0.75F}); }
  Pixel LowerHalfColor() { return ReadColor({0.5F, 0.25F}); }

  /// Returns the volume of the last part of the recording, as root mean square.
  double Loudness(double seconds) const {
    const auto& samples = recorder.Samples();
    const auto count = static_cast<std::size_t>(seconds * mixer.SampleRate()) * 2;
    double sum = 0;
    for (std::size_t i = samples.size() - count; i < samples.size(); ++i) sum += samples[i] * samples[i];
    return std::sqrt(sum / static_cast<double>(count));
  }

  TemporaryFolder folder;
  Window* window = SharedWindow(16, 16);
  Scheduler scheduler;
  Workers workers{scheduler};
  AudioMixer mixer;
  AudioRecorder recorder{mixer};
  std::unique_ptr<VideoClip> clip;

 private:
  Pixel ReadColor(Vec2 uv) {
    const Color color = window->GetGraphics().ReadTexel(clip->Texture(), uv);
    const auto toByte = [](float value) { return static_cast<int>(std::lround(value * 255)); };
    return {toByte(color.r), toByte(color.g), toByte(color.b), toByte(color.a)};
  }
};

TEST_F(VideoClipTest, ShowsFramesAtTheirTimestamps) {
  const auto file = folder.path / "clip.webm";
  MakeClip(file, TwoColorClip(71, 49, 0.6, 0.3) + " -c:v libvpx-vp9 -b:v 1M");
  Open(file, false);
  EXPECT_EQ(clip->Texture()->Width(), 71);
  EXPECT_EQ(clip->Texture()->Height(), 49);
  EXPECT_THAT(UpperHalfColor(), IsColor(Red, ColorTolerance));
  EXPECT_THAT(LowerHalfColor(), IsColor(Blue, ColorTolerance));

  Run(1);
  EXPECT_THAT(UpperHalfColor(), IsColor(Red, ColorTolerance)) << "not played yet";
  clip->Play();
  Run(0.25);
  EXPECT_THAT(UpperHalfColor(), IsColor(Red, ColorTolerance));
  const TexturePtr texture = clip->Texture();
  Run(0.1);
  EXPECT_THAT(UpperHalfColor(), IsColor(Green, ColorTolerance));
  EXPECT_EQ(clip->Texture(), texture) << "all images use the same texture";
  Run(2);
  EXPECT_THAT(UpperHalfColor(), IsColor(Green, ColorTolerance)) << "the last image stays visible";
  clip->Rewind();
  Run(0.1);
  EXPECT_THAT(UpperHalfColor(), IsColor(Red, ColorTolerance));
}

TEST_F(VideoClipTest, DoesNotDropFramesIfDecoderIsTooSlow) {
  const auto file = folder.path / "clip.mp4";
  MakeClip(file, TwoColorClip(70, 50, 1, 0.5) + " -pix_fmt yuv420p");
  const VideoClip::Output output{.graphics = window->GetGraphics(), .mixer = mixer, .workers = workers};
  clip = std::make_unique<VideoClip>(output, file, false);
  clip->Play();
  // This loop updates the clip much faster than it can be decoded. No image may be skipped.
  while (!clip->IsPrepared()) clip->Update(FrameSeconds);
  EXPECT_THAT(UpperHalfColor(), IsColor(Red, ColorTolerance));
  int updates = 0;
  while (UpperHalfColor().g < 200 && updates < 1'000'000) {
    clip->Update(FrameSeconds);
    ++updates;
  }
  EXPECT_GE(updates, 10) << "the color changes after half a second";
  EXPECT_THAT(UpperHalfColor(), IsColor(Green, ColorTolerance));
}

TEST_F(VideoClipTest, CanBeDestroyedWhileLoading) {
  const auto file = folder.path / "clip.mp4";
  MakeClip(file, TwoColorClip(70, 50, 1, 0.5) + " -f lavfi -i sine=440:d=1 -pix_fmt yuv420p");
  const VideoClip::Output output{.graphics = window->GetGraphics(), .mixer = mixer, .workers = workers};
  for (int milliseconds = 0; milliseconds < 20; ++milliseconds) {
    const VideoClip loadingClip(output, file, true);
    std::this_thread::sleep_for(std::chrono::milliseconds(milliseconds));
    scheduler.Step(FrameSeconds);
  }
}

TEST_F(VideoClipTest, LoopsAndCanBePaused) {
  const auto file = folder.path / "clip.mp4";
  MakeClip(file, TwoColorClip(70, 50, 0.6, 0.3) + " -pix_fmt yuv420p");
  Open(file, true);
  clip->Play();
  for (int loop = 0; loop < 3; ++loop) {
    Run(0.15);
    EXPECT_THAT(UpperHalfColor(), IsColor(Red, ColorTolerance)) << "loop " << loop;
    Run(0.3);
    EXPECT_THAT(UpperHalfColor(), IsColor(Green, ColorTolerance)) << "loop " << loop;
    clip->Pause();
    Run(0.35);
    EXPECT_THAT(UpperHalfColor(), IsColor(Green, ColorTolerance)) << "paused in loop " << loop;
    clip->Play();
    Run(0.15);
  }
}

TEST_F(VideoClipTest, SynchronizesAudioWithVideo) {
  // The first half of the clip has a tone, the second half is silent.
  const auto file = folder.path / "clip.mp4";
  MakeClip(file, TwoColorClip(70, 50, 1, 0.5) + " -f lavfi -i sine=440:r=44100:d=0.5 -pix_fmt yuv420p");
  Open(file, true);
  Run(0.3);
  EXPECT_EQ(Loudness(0.3), 0) << "not played yet";
  clip->Play();
  for (int loop = 0; loop < 3; ++loop) {
    Run(0.4);
    EXPECT_NEAR(Loudness(0.3), 0.088, 0.01) << "loop " << loop;
    Run(0.4);
    EXPECT_LT(Loudness(0.2), 0.001) << "loop " << loop;
    Run(0.2);
  }
  mixer.SetMasterVolume(-100);
  clip->SetVolume(0.5);
  Run(0.3);
  EXPECT_NEAR(Loudness(0.2), 0.044, 0.005) << "the master volume has no effect, the clip's own volume has";
  clip->Pause();
  Run(0.3);
  EXPECT_LT(Loudness(0.2), 0.001);
}

TEST_F(VideoClipTest, PlaysAudioTrackThatStartsLate) {
  const auto file = folder.path / "clip.mkv";
  MakeClip(file, "-f lavfi -i color=red:s=64x48:r=200:d=1.5 -itsoffset 1 -f lavfi -i sine=440:d=0.5");
  Open(file, true);
  clip->Play();
  for (int loop = 0; loop < 2; ++loop) {
    Run(0.9);
    EXPECT_LT(Loudness(0.8), 0.001) << "loop " << loop;
    Run(0.5);
    EXPECT_NEAR(Loudness(0.3), 0.088, 0.01) << "loop " << loop;
    Run(0.1);
  }
}

TEST_F(VideoClipTest, KeepsDelayOfVideoThatStartsAfterAudio) {
  // The tone ends when the video starts. Until then, its first image is shown.
  const auto file = folder.path / "clip.mkv";
  MakeClip(file, "-itsoffset 0.5 " + TwoColorClip(70, 50, 1, 0.5) +
                     " -f lavfi -i sine=440:r=44100:d=0.5 -pix_fmt yuv420p");
  Open(file, true);
  clip->Play();
  for (int loop = 0; loop < 3; ++loop) {
    Run(0.4);
    EXPECT_THAT(UpperHalfColor(), IsColor(Red, ColorTolerance)) << "loop " << loop;
    EXPECT_NEAR(Loudness(0.3), 0.088, 0.01) << "loop " << loop;
    Run(0.5);
    EXPECT_THAT(UpperHalfColor(), IsColor(Red, ColorTolerance)) << "loop " << loop;
    Run(0.4);
    EXPECT_THAT(UpperHalfColor(), IsColor(Green, ColorTolerance)) << "loop " << loop;
    EXPECT_LT(Loudness(0.7), 0.001) << "loop " << loop;
    Run(0.2);
  }
}

TEST_F(VideoClipTest, LoopsAudioWithoutGapsOrClicks) {
  for (const auto& [name, codec] : {std::pair{"clip.mp4", "aac"}, {"clip.webm", "libopus"}}) {
    const auto file = folder.path / name;
    // At the end of the clip, the tone is at a zero crossing, so it continues without a jump.
    MakeClip(file, TwoColorClip(70, 50, 1, 0.5) + " -f lavfi -i sine=440:r=44100:d=1 -pix_fmt yuv420p -c:a " +
                       codec);
    Open(file, true);
    clip->Play();
    const std::size_t start = recorder.Samples().size() + static_cast<std::size_t>(mixer.SampleRate() / 5);
    Run(3.5);

    int silentSamples = 0, longestSilence = 0;
    float largestStep = 0;
    const std::vector<float>& samples = recorder.Samples();
    for (std::size_t i = start; i < samples.size(); i += 2) {
      silentSamples = std::abs(samples[i]) < 0.01F ? silentSamples + 1 : 0;
      longestSilence = std::max(longestSilence, silentSamples);
      largestStep = std::max(largestStep, std::abs(samples[i] - samples[i - 2]));
    }
    EXPECT_LT(longestSilence, 20) << name;
    EXPECT_LT(largestStep, 0.02F) << name;
  }
}

/// Changes the tables of an MP4 file so that it seems to have this number of frames.
std::string SetFrameCount(std::string file, std::uint32_t count) {
  // Offsets are relative to the name of the table. Numbers are big-endian.
  const auto write = [&](const char* table, std::size_t offset, std::uint32_t value) {
    const std::size_t position = file.find(table) + offset;
    for (std::size_t i = 0; i < 4; ++i) file[position + i] = static_cast<char>(value >> (24 - 8 * i));
  };
  write("stsz", 8, 1);  // the same size for all frames
  write("stsz", 12, count);
  write("stsc", 16, count);
  write("stts", 12, count);
  return file;
}

/// Returns the peak memory use of the test program.
long PeakMegabytes() {
  rusage usage{};
  getrusage(RUSAGE_SELF, &usage);
  return usage.ru_maxrss / 1024;
}

/// Tests with corrupt copies of a clip.
class CorruptVideoTest : public VideoClipTest {
 protected:
  CorruptVideoTest() {
    const auto path = folder.path / "clip.mp4";
    MakeClip(path, TwoColorClip(70, 50, 1, 0.5) + " -pix_fmt yuv420p -movflags faststart");
    std::ifstream in(path, std::ios::binary);
    intactFile.assign(std::istreambuf_iterator<char>(in), {});
    headerSize = intactFile.find("mdat") + 4;
  }

  void WriteAndPlay(const std::string& name, const std::string& bytes) {
    std::ofstream(folder.path / name, std::ios::binary) << bytes;
    Open(folder.path / name, true);
    clip->Play();
    Run(0.2);
  }

  std::string intactFile;
  /// Size of everything before the encoded frames.
  std::size_t headerSize = 0;
};

TEST_F(CorruptVideoTest, ReportsErrorIfNoFrameCanBeDecoded) {
  const std::string header = intactFile.substr(0, headerSize);
  const std::pair<const char*, std::string> corruptFiles[] = {
      {"empty.mp4", ""},
      {"text.mp4", "This is no clip."},
      {"playlist.mp4", "#EXTM3U\n#EXTINF:1,\nclip.mp4\n"},
      {"header only.mp4", header},
      {"half header.mp4", header.substr(0, headerSize / 2)},
      {"too many frames.mp4", SetFrameCount(intactFile, 25'000'000)},
      {"noise.mp4", header + std::string(intactFile.size() - headerSize, '\xa5')},
  };
  const long megabytesBefore = PeakMegabytes();
  for (const auto& [name, bytes] : corruptFiles) {
    WriteAndPlay(name, bytes);
    EXPECT_FALSE(clip->Texture()) << name;
    EXPECT_NE(clip->Error(), "") << name;
  }
  EXPECT_LT(PeakMegabytes(), megabytesBefore + 300) << "corrupt tables must not fill the memory";
}

TEST_F(CorruptVideoTest, ReportsErrorIfPathIsMissingOrIsFolder) {
  Open(folder.path / "missing.mp4", false);
  EXPECT_NE(clip->Error(), "");
  Open(folder.path, false);
  EXPECT_NE(clip->Error(), "");
}

TEST_F(CorruptVideoTest, ShowsIntactPartOfTruncatedFile) {
  WriteAndPlay("truncated.mp4", intactFile.substr(0, intactFile.size() - 60));
  EXPECT_TRUE(clip->Texture());
  EXPECT_EQ(clip->Error(), "");
}

TEST_F(VideoClipTest, IgnoresAudioWithOutOfRangeSampleRate) {
  const auto file = folder.path / "clip.mov";
  MakeClip(file, TwoColorClip(70, 50, 1, 0.5) +
                     " -f lavfi -i anullsrc=r=1 -t 3000 -pix_fmt yuv420p -c:a pcm_s16le");
  const long megabytesBefore = PeakMegabytes();
  Open(file, false);
  clip->Play();
  Run(0.6);
  EXPECT_THAT(UpperHalfColor(), IsColor(Green, ColorTolerance)) << "the images are played nevertheless";
  EXPECT_LT(PeakMegabytes(), megabytesBefore + 100) << "a packet of 1024 samples lasts 17 minutes at 1 Hz";
}

}  // namespace
}  // namespace Plotvane
