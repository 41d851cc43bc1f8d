#include <algorithm>
#include <filesystem>

#include <gmock/gmock.h>

#include "LogRecorder.h"
#include "TemporaryFolder.h"
#include "TestServer.h"
#include "media/AudioClipLoader.h"
#include "platform/audio/AudioRecorder.h"
#include "platform/files/Files.h"
#include "resources/FileSystemResourceProvider.h"

namespace Plotvane {
namespace {

/// Returns a URL for every path, and `content` as the bytes of every file.
class WebAddressProvider : public ResourceProvider {
 public:
  std::string baseUrl;
  std::optional<Bytes> content;

 protected:
  void LoadDataImplementation(const std::string&, const BytesCallback& onLoaded) override {
    onLoaded(content);
  }
  std::optional<std::string> TryGetPathImplementation(const std::string& path) override {
    return baseUrl + path;
  }
};

/// A provider whose only file is cached at `cachePath`. `ReloadData` returns the original file.
class CachingProvider : public ResourceProvider {
 public:
  std::string cachePath;
  Bytes originalFile;

 protected:
  void LoadDataImplementation(const std::string&, const BytesCallback& onLoaded) override {
    onLoaded(Files::Read(cachePath));
  }
  std::optional<std::string> TryGetPathImplementation(const std::string&) override { return cachePath; }
  void ReloadDataImplementation(const std::string&, const BytesCallback& onLoaded) override {
    onLoaded(originalFile);
  }
};

class AudioClipLoaderTest : public testing::Test {
 protected:
  AudioClipLoaderTest() {
    AudioMixer songMixer;
    AudioSource source(songMixer);
    source.PlayOnce(AudioClip::FromSamples("", songMixer.SampleRate(), 1, std::vector<float>(20000, 0.5f)));
    AudioRecorder recorder(songMixer);
    recorder.Record(0.5);
    recorder.Save(folder.path / "song.wav");
  }

  void Load(AudioClipLoader& loader, const std::string& name) {
    bool isLoaded = false;
    loader.Load({name, "variant"}, [&] { isLoaded = true; });
    ASSERT_TRUE(RunFramesUntil(scheduler, [&] { return isLoaded; }));
  }

  /// Whether this process has the file open.
  bool IsOpen(const std::string& name) const {
    const std::filesystem::directory_iterator openFiles("/proc/self/fd");
    return std::ranges::any_of(openFiles, [&](const auto& entry) {
      std::error_code ignoredError;
      return std::filesystem::read_symlink(entry.path(), ignoredError) == folder.path / name;
    });
  }

  TemporaryFolder folder;
  Scheduler scheduler;
  Workers workers{scheduler, 2};
  HttpClient http{scheduler};
  FileSystemResourceProvider files{folder.path};
  AudioMixer mixer;
};

TEST_F(AudioClipLoaderTest, PlaysMusicFromMemoryAndStopsWhenClipIsReleased) {
  Media media(files, scheduler, workers, mixer, nullptr);
  AudioResource streamed(media);
  Load(streamed, "song.wav");
  ASSERT_TRUE(streamed.value);
  EXPECT_EQ(streamed.value->Name(), "song.wav");
  EXPECT_FLOAT_EQ(streamed.value->LengthInSeconds(), 0.5f);
  EXPECT_FALSE(IsOpen("song.wav")) << "the mixer must not have to wait for the disk";

  AudioSource source(mixer);
  source.SetClip(streamed.value);
  source.Play();
  source.PlayOnce(streamed.value);
  AudioRecorder recorder(mixer);
  recorder.Record(0.1);
  EXPECT_NEAR(recorder.Samples().back(), 1, 0.001f);
  streamed.Release();
  recorder.Record(0.1);
  EXPECT_EQ(recorder.Samples().back(), 0);
  streamed.Release();
}

TEST_F(AudioClipLoaderTest, DownloadsCorruptCachedFileAgain) {
  CachingProvider provider;
  provider.cachePath = folder.path / "cached";
  provider.originalFile = Files::Read(folder.path / "song.wav").value();
  Media media(provider, scheduler, workers, mixer, nullptr);
  AudioResource streamed(media);
  AudioClipLoader inMemory(media);
  for (AudioClipLoader* const loader : {static_cast<AudioClipLoader*>(&streamed), &inMemory}) {
    const ByteView corruptFile = ByteView(provider.originalFile).first(20);
    ASSERT_FALSE(Files::Write(provider.cachePath, corruptFile));
    Load(*loader, "song.wav");
    ASSERT_TRUE(loader->value);
    EXPECT_FLOAT_EQ(loader->value->LengthInSeconds(), 0.5f);
  }
}

TEST_F(AudioClipLoaderTest, DownloadsClipsFromUrls) {
  TestServer<> server;
  const Bytes song = Files::Read(folder.path / "song.wav").value();
  server.routes.Get("/a/song.WAV", [&](const auto&, auto& response) {
    response.set_content(std::string(AsText(song)), "audio/wav");
  });
  WebAddressProvider provider;
  provider.baseUrl = server.Url("/");
  Media media(provider, scheduler, workers, mixer, nullptr, &http);
  LogRecorder log;
  AudioResource found(media), missing(media);
  Load(found, "a/song.WAV");
  EXPECT_THAT(log.messages, testing::IsEmpty());
  Load(missing, "missing.ogg");
  ASSERT_TRUE(found.value);
  EXPECT_EQ(found.value->Name(), "a/song.WAV") << "the name is the path, not the URL";
  EXPECT_FALSE(missing.value);
  EXPECT_THAT(log.messages, testing::ElementsAre(testing::HasSubstr("missing.ogg")));

  provider.content = song;
  Media mediaWithoutHttp(provider, scheduler, workers, mixer, nullptr);
  AudioResource provided(mediaWithoutHttp);
  Load(provided, "a/song.WAV");
  EXPECT_TRUE(provided.value) << "without an HTTP client, the provider must load the file";
}

TEST(AudioFormat, IsDetectedByFileSignature) {
  EXPECT_EQ(AudioClipLoader::DetectFormat(AsBytes("OggS...")), AudioFormat::OggVorbis);
  EXPECT_EQ(AudioClipLoader::DetectFormat(AsBytes("RIFF")), AudioFormat::Wav);
  EXPECT_EQ(AudioClipLoader::DetectFormat(AsBytes("FORM")), AudioFormat::Aiff);
  EXPECT_EQ(AudioClipLoader::DetectFormat(AsBytes("Ogg")), AudioFormat::Mp3);
}

}  // namespace
}  // namespace Plotvane
