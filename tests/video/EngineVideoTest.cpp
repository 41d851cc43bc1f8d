#include "TestServer.h"
#include "VideoTest.h"
#include "platform/files/Files.h"

namespace Plotvane {
namespace {

using namespace Testing;
using testing::ElementsAre;
using testing::HasSubstr;
using testing::IsEmpty;
using testing::UnorderedElementsAre;

class EngineVideoTest : public VideoTest {
 protected:
  /// Creates a video of one second that changes its colors after half of it, with a tone. Returns its path.
  std::string CreateClip(const std::string& name, const std::string& options = "-pix_fmt yuv420p") {
    const auto file = folder.path / name;
    MakeClip(file, TwoColorClip(70, 50, 1, 0.5) + " -f lavfi -i sine=440:d=1 " + options);
    return file;
  }
  /// Returns a load callback that counts its calls in `loadCount`.
  std::function<void()> CountLoads() {
    return [this] { ++loadCount; };
  }
  std::vector<std::string> CachedFiles() {
    std::vector<std::string> names;
    for (const auto& file : std::filesystem::directory_iterator(dependencies.cacheFolder))
      names.push_back(file.path().filename());
    return names;
  }

  HttpClient http{scheduler};
  VideoPlayers players{[this] {
    dependencies.http = &http;
    return dependencies;
  }()};
  NativeVideoPlayer player{players};
  int loadCount = 0;
};

TEST_F(EngineVideoTest, PlaysFromFileMemoryAndUrl) {
  const std::string file = CreateClip("clip.mp4");
  const Bytes bytes = *Files::Read(file);
  TestServer server;
  server.routes.set_mount_point("/", folder.path);

  const auto expectPlays = [&](bool isLoading) {
    ASSERT_TRUE(isLoading);
    player.Play();
    EXPECT_FALSE(player.IsPlaying());
    ASSERT_TRUE(RunFramesUntil(scheduler, [&] {
      players.Update(0);
      return player.IsPlaying();
    }));
    EXPECT_EQ(loadCount, 1);
    EXPECT_EQ(player.Width(), 70);
    EXPECT_EQ(player.Height(), 50);
    EXPECT_THAT(UpperHalfColor(player.Texture()), IsColor(Red, 12));
    EXPECT_THAT(LowerHalfColor(player.Texture()), IsColor(Blue, 12));
    RunFor(0.7, players);
    EXPECT_THAT(UpperHalfColor(player.Texture()), IsColor(Green, 12));
    player.Stop();
    RunFor(0.7, players);
    EXPECT_THAT(UpperHalfColor(player.Texture()), IsColor(Red, 12));
    player.Release();
    EXPECT_FALSE(player.IsLoaded());
    EXPECT_EQ(loadCount, 1);
    loadCount = 0;
  };
  expectPlays(player.Load(file, false, CountLoads()));
  expectPlays(player.LoadData(bytes, false, CountLoads()));
  expectPlays(player.Load(server.Url("/clip.mp4"), false, CountLoads()));
  EXPECT_THAT(CachedFiles(), ElementsAre(Md5Hex(bytes) + ".mp4"));
  expectPlays(player.Load(CreateClip("clip.webm", "-c:v libvpx -b:v 1M"), false, CountLoads()));
  EXPECT_EQ(CachedFiles().size(), 2) << "a file without the extension .mp4 is copied";

  // A corrupt copy is replaced.
  ASSERT_FALSE(Files::Write(dependencies.cacheFolder / (Md5Hex(bytes) + ".mp4"), AsBytes("corrupt")));
  expectPlays(player.LoadData(bytes, false, CountLoads()));
  EXPECT_THAT(log.problems, IsEmpty());
}

TEST_F(EngineVideoTest, DeletesOldCachedVideosAndReportsWriteErrors) {
  const Bytes clip = *Files::Read(CreateClip("clip.mp4"));
  const auto createOldCopy = [&](const std::string& name) {
    const auto file = dependencies.cacheFolder / (name + ".mp4");
    EXPECT_FALSE(Files::Write(file, name == "other" ? AsBytes("other") : ByteView(clip)));
    std::filesystem::last_write_time(file,
                                     std::filesystem::file_time_type::clock::now() - std::chrono::days(50));
  };
  const std::string name = Md5Hex(clip);
  createOldCopy("other");
  createOldCopy(name);
  EXPECT_TRUE(player.LoadData(clip, true, {}));
  EXPECT_EQ(CachedFiles().size(), 2) << "old copies are only deleted when a new one is written";
  EXPECT_TRUE(player.LoadData(AsBytes("new"), true, {}));
  EXPECT_THAT(CachedFiles(), UnorderedElementsAre(name + ".mp4", Md5Hex(AsBytes("new")) + ".mp4"));

  std::filesystem::remove_all(dependencies.cacheFolder);
  ASSERT_FALSE(Files::Write(dependencies.cacheFolder, AsBytes("somebody's file")));
  EXPECT_FALSE(player.LoadData(clip, true, CountLoads()));
  EXPECT_EQ(loadCount, 1);
  EXPECT_THAT(log.problems, ElementsAre(HasSubstr("unable to copy")));
}

TEST_F(EngineVideoTest, CallsLoadCallbackOnceIfLoadingFails) {
  EXPECT_FALSE(player.Load("", false, CountLoads()));
  EXPECT_EQ(loadCount, 0);
  EXPECT_FALSE(player.Load(folder.path / "missing.mp4", false, CountLoads()));
  EXPECT_FALSE(player.Load("http://127.0.0.1/clip.webm", false, CountLoads()));
  EXPECT_FALSE(player.LoadData({}, false, CountLoads()));
  EXPECT_EQ(loadCount, 3);
  EXPECT_FALSE(player.IsLoaded());
  EXPECT_THAT(log.problems, IsEmpty());

  // The backend notices corrupt data only after `LoadData` has returned true.
  loadCount = 0;
  EXPECT_TRUE(player.LoadData(AsBytes("This is no clip."), true, CountLoads()));
  player.Play();
  RunFor(0.5, players);
  EXPECT_EQ(loadCount, 1);
  EXPECT_FALSE(player.Texture());
  EXPECT_FALSE(player.IsPlaying());
  EXPECT_THAT(log.problems, ElementsAre(HasSubstr("Invalid data")));

  log.problems.clear();
  EXPECT_TRUE(player.Load("http://127.0.0.1:1/clip.mp4", true, CountLoads()));
  ASSERT_TRUE(RunFramesUntil(scheduler, [&] {
    players.Update(0);
    return loadCount == 2;
  }));
  EXPECT_EQ(log.problems.size(), 1);
}

TEST_F(EngineVideoTest, CallsEachLoadCallbackOnceIfVideoIsReplaced) {
  const std::string file = CreateClip("clip.mp4");
  EXPECT_TRUE(player.Load(file, false, [&] {
    ++loadCount;
    EXPECT_FALSE(player.Texture());
  }));
  EXPECT_TRUE(player.Load(file, false, [&] {
    loadCount += 10;
    player.Load(file, false, CountLoads());
  }));
  EXPECT_EQ(loadCount, 1);
  RunFor(0.5, players);
  EXPECT_EQ(loadCount, 12);
  player.Release();
  player.Release();
  EXPECT_EQ(loadCount, 12);
}

TEST_F(EngineVideoTest, MultipliesPlayerVolumeByGlobalVolume) {
  players.SetGlobalVolume(0.5);
  ASSERT_TRUE(player.Load(CreateClip("clip.mp4"), true, {}));
  player.Play();
  const auto measureLoudness = [&] {
    RunFor(0.2, players);
    recorder.Clear();
    RunFor(0.2, players);
    double sum = 0;
    for (const float sample : recorder.Samples()) sum += sample * sample;
    return std::sqrt(sum / static_cast<double>(recorder.Samples().size()));
  };
  EXPECT_NEAR(measureLoudness(), 0.044, 0.004);
  player.SetVolume(0.5);
  EXPECT_NEAR(measureLoudness(), 0.022, 0.002);
  players.SetGlobalVolume(0);
  EXPECT_NEAR(measureLoudness(), 0, 0.0001);
}

}  // namespace
}  // namespace Plotvane
