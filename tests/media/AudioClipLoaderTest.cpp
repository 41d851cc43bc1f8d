#include <algorithm>
#include <filesystem>

#include <gmock/gmock.h>

#include "TemporaryFolder.h"
#include "TestServer.h"
#include "base/Log.h"
#include "media/AudioClipLoader.h"
#include "platform/audio/AudioRecorder.h"
#include "platform/files/Files.h"
#include "resources/FileSystemResourceProvider.h"

namespace Plotvane {
namespace {

/// Knows every resource by a web address.
class WebAddresses : public ResourceProvider {
 public:
  std::string base;
  std::optional<Bytes> content;

 protected:
  void LoadDataImplementation(const std::string&, const BytesCallback& onLoaded) override {
    onLoaded(content);
  }
  std::optional<std::string> TryGetPathImplementation(const std::string& path) override {
    return base + path;
  }
};

class AudioClipLoaderTest : public testing::Test {
 protected:
  AudioClipLoaderTest() {
    AudioMixer recorded;
    AudioSource source(recorded);
    source.PlayOnce(AudioClip::FromSamples("", recorded.SampleRate(), 1, std::vector<float>(20000, 0.5f)));
    AudioRecorder recorder(recorded);
    recorder.Advance(0.5);
    recorder.Save(folder.path / "song.wav");
  }

  void Load(AudioClipLoader& loader, const std::string& name) {
    bool done = false;
    loader.Load({name, "variant"}, [&] { done = true; });
    ASSERT_TRUE(RunFramesUntil(scheduler, [&] { return done; }));
  }

  bool IsOpen(const std::string& name) const {
    return std::ranges::any_of(std::filesystem::directory_iterator("/proc/self/fd"), [&](const auto& entry) {
      std::error_code gone;
      return std::filesystem::read_symlink(entry.path(), gone) == folder.path / name;
    });
  }

  TemporaryFolder folder;
  Scheduler scheduler;
  Workers workers{scheduler, 2};
  HttpClient http{scheduler};
  FileSystemResourceProvider files{folder.path};
  AudioMixer mixer;
};

TEST_F(AudioClipLoaderTest, AReleasedClipIsSilentAndItsFileClosed) {
  Media media(files, scheduler, workers, mixer, nullptr);
  AudioClipLoader inMemory(media);
  Load(inMemory, "song.wav");
  ASSERT_TRUE(inMemory.value);
  EXPECT_FALSE(IsOpen("song.wav"));

  AudioResource streamed(media);
  Load(streamed, "song.wav");
  ASSERT_TRUE(streamed.value);
  EXPECT_EQ(streamed.value->Name(), "song.wav");
  EXPECT_FLOAT_EQ(streamed.value->Length(), 0.5f);
  EXPECT_TRUE(IsOpen("song.wav"));

  AudioSource source(mixer);
  source.SetClip(streamed.value);
  source.Play();
  source.PlayOnce(streamed.value);
  AudioRecorder recorder(mixer);
  recorder.Advance(0.1);
  EXPECT_NEAR(recorder.Samples().back(), 1, 0.001f);
  streamed.Release();
  EXPECT_FALSE(IsOpen("song.wav"));
  recorder.Advance(0.1);
  EXPECT_EQ(recorder.Samples().back(), 0);
  streamed.Release();
}

TEST_F(AudioClipLoaderTest, ADamagedCopyIsHadOnceMore) {
  struct Cache : ResourceProvider {
    std::string copy;
    Bytes song;

    void LoadDataImplementation(const std::string&, const BytesCallback& onLoaded) override {
      onLoaded(Files::Read(copy));
    }
    std::optional<std::string> TryGetPathImplementation(const std::string&) override { return copy; }
    void ReloadDataImplementation(const std::string&, const BytesCallback& onLoaded) override {
      onLoaded(song);
    }
  } cache;
  cache.copy = folder.path / "copy";
  cache.song = Files::Read(folder.path / "song.wav").value();
  Media media(cache, scheduler, workers, mixer, nullptr);
  AudioResource streamed(media);
  AudioClipLoader inMemory(media);
  for (AudioClipLoader* const loader : {static_cast<AudioClipLoader*>(&streamed), &inMemory}) {
    ASSERT_FALSE(Files::Write(cache.copy, ByteView(cache.song).first(20)));
    Load(*loader, "song.wav");
    ASSERT_TRUE(loader->value);
    EXPECT_FLOAT_EQ(loader->value->Length(), 0.5f);
  }
}

TEST_F(AudioClipLoaderTest, ClipsFromTheWebBearTheirPathToo) {
  TestServer<> server;
  const Bytes song = Files::Read(folder.path / "song.wav").value();
  server.routes.Get("/a/song.WAV", [&](const auto&, auto& response) {
    response.set_content(std::string(AsText(song)), "audio/wav");
  });
  WebAddresses web;
  web.base = server.Url("/");
  Media media(web, scheduler, workers, mixer, nullptr, &http);
  std::string logged;
  const auto before = Log::SetSink([&](Log::Level, std::string_view text) { logged += text; });
  AudioResource found(media), missing(media);
  Load(found, "a/song.WAV");
  EXPECT_EQ(logged, "");
  Load(missing, "missing.ogg");
  Log::SetSink(before);
  ASSERT_TRUE(found.value);
  EXPECT_EQ(found.value->Name(), "a/song.WAV");
  EXPECT_FALSE(missing.value);
  EXPECT_THAT(logged, testing::HasSubstr("missing.ogg"));

  web.content = song;
  Media plain(web, scheduler, workers, mixer, nullptr);
  AudioResource provided(plain);
  Load(provided, "a/song.WAV");
  EXPECT_TRUE(provided.value) << "without a client the provider fetches it";
}

TEST(AudioFormat, IsToldByTheFirstBytes) {
  EXPECT_EQ(AudioClipLoader::DetectFormat(AsBytes("OggS...")), AudioFormat::OggVorbis);
  EXPECT_EQ(AudioClipLoader::DetectFormat(AsBytes("RIFF")), AudioFormat::Wav);
  EXPECT_EQ(AudioClipLoader::DetectFormat(AsBytes("FORM")), AudioFormat::Aiff);
  EXPECT_EQ(AudioClipLoader::DetectFormat(AsBytes("Ogg")), AudioFormat::Mp3);
}

}  // namespace
}  // namespace Plotvane
