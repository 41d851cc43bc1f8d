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
  std::string Clip(const std::string& name, const std::string& options = "-pix_fmt yuv420p") {
    const auto file = folder.path / name;
    MakeClip(file, TwoColorClip(70, 50, 1, 0.5) + " -f lavfi -i sine=440:d=1 " + options);
    return file;
  }
  std::function<void()> Count() {
    return [this] { ++loads; };
  }
  std::vector<std::string> Copies() {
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
  int loads = 0;
};

TEST_F(EngineVideoTest, PlaysFilesBytesAndAddresses) {
  const std::string file = Clip("clip.mp4");
  const Bytes bytes = *Files::Read(file);
  TestServer server;
  server.routes.set_mount_point("/", folder.path);

  const auto expectPlays = [&](bool loaded) {
    ASSERT_TRUE(loaded);
    player.Play();
    EXPECT_FALSE(player.IsPlaying());
    ASSERT_TRUE(RunFramesUntil(scheduler, [&] {
      players.Update(0);
      return player.IsPlaying();
    }));
    EXPECT_EQ(loads, 1);
    EXPECT_EQ(player.Width(), 70);
    EXPECT_EQ(player.Height(), 50);
    EXPECT_THAT(HalfColor(player.Texture(), true), IsColor(Red, 12));
    EXPECT_THAT(HalfColor(player.Texture(), false), IsColor(Blue, 12));
    Run(players, 0.7);
    EXPECT_THAT(HalfColor(player.Texture(), true), IsColor(Green, 12));
    player.Stop();
    Run(players, 0.7);
    EXPECT_THAT(HalfColor(player.Texture(), true), IsColor(Red, 12));
    player.Release();
    EXPECT_FALSE(player.IsLoaded());
    EXPECT_EQ(loads, 1);
    loads = 0;
  };
  expectPlays(player.Load(file, false, Count()));
  expectPlays(player.LoadData(bytes, false, Count()));
  expectPlays(player.Load(server.Url("/clip.mp4"), false, Count()));
  EXPECT_THAT(Copies(), ElementsAre(Md5Hex(bytes) + ".mp4"));
  expectPlays(player.Load(Clip("clip.webm", "-c:v libvpx -b:v 1M"), false, Count()));
  EXPECT_EQ(Copies().size(), 2) << "what has another name is played from a copy";

  // A copy that was damaged meanwhile is written again.
  ASSERT_FALSE(Files::Write(dependencies.cacheFolder / (Md5Hex(bytes) + ".mp4"), AsBytes("damaged")));
  expectPlays(player.LoadData(bytes, false, Count()));
  EXPECT_THAT(problems, IsEmpty());
}

TEST_F(EngineVideoTest, CopiesThatNobodyNeedsMakeRoomAndOnesThatFailAreTold) {
  const Bytes clip = *Files::Read(Clip("clip.mp4"));
  const auto old = [&](const std::string& name) {
    const auto file = dependencies.cacheFolder / (name + ".mp4");
    EXPECT_FALSE(Files::Write(file, name == "other" ? AsBytes("other") : ByteView(clip)));
    std::filesystem::last_write_time(file,
                                     std::filesystem::file_time_type::clock::now() - std::chrono::days(50));
  };
  const std::string name = Md5Hex(clip);
  old("other");
  old(name);
  EXPECT_TRUE(player.LoadData(clip, true, {}));
  EXPECT_EQ(Copies().size(), 2) << "nothing new has come";
  EXPECT_TRUE(player.LoadData(AsBytes("new"), true, {}));
  EXPECT_THAT(Copies(), UnorderedElementsAre(name + ".mp4", Md5Hex(AsBytes("new")) + ".mp4"));

  std::filesystem::remove_all(dependencies.cacheFolder);
  ASSERT_FALSE(Files::Write(dependencies.cacheFolder, AsBytes("somebody's file")));
  EXPECT_FALSE(player.LoadData(clip, true, Count()));
  EXPECT_EQ(loads, 1);
  EXPECT_THAT(problems, ElementsAre(HasSubstr("unable to copy")));
}

TEST_F(EngineVideoTest, ReportsOnceWhatCannotBePlayed) {
  EXPECT_FALSE(player.Load("", false, Count()));
  EXPECT_EQ(loads, 0);
  EXPECT_FALSE(player.Load(folder.path / "missing.mp4", false, Count()));
  EXPECT_FALSE(player.Load("http://127.0.0.1/clip.webm", false, Count()));
  EXPECT_FALSE(player.LoadData({}, false, Count()));
  EXPECT_EQ(loads, 3);
  EXPECT_FALSE(player.IsLoaded());
  EXPECT_THAT(problems, IsEmpty());

  // That it is damaged turns out while it is prepared.
  loads = 0;
  EXPECT_TRUE(player.LoadData(AsBytes("This is no clip."), true, Count()));
  player.Play();
  Run(players, 0.5);
  EXPECT_EQ(loads, 1);
  EXPECT_FALSE(player.Texture());
  EXPECT_FALSE(player.IsPlaying());
  EXPECT_THAT(problems, ElementsAre(HasSubstr("Invalid data")));

  problems.clear();
  EXPECT_TRUE(player.Load("http://127.0.0.1:1/clip.mp4", true, Count()));
  ASSERT_TRUE(RunFramesUntil(scheduler, [&] {
    players.Update(0);
    return loads == 2;
  }));
  EXPECT_EQ(problems.size(), 1);
}

TEST_F(EngineVideoTest, EachLoadReportsOnceAlsoWhenAnotherTakesItsPlace) {
  const std::string file = Clip("clip.mp4");
  EXPECT_TRUE(player.Load(file, false, [&] {
    ++loads;
    EXPECT_FALSE(player.Texture());
  }));
  EXPECT_TRUE(player.Load(file, false, [&] {
    loads += 10;
    player.Load(file, false, Count());
  }));
  EXPECT_EQ(loads, 1);
  Run(players, 0.5);
  EXPECT_EQ(loads, 12);
  player.Release();
  player.Release();
  EXPECT_EQ(loads, 12);
}

TEST_F(EngineVideoTest, TheCommonVolumeAppliesToAll) {
  players.SetGlobalVolume(0.5);
  ASSERT_TRUE(player.Load(Clip("clip.mp4"), true, {}));
  player.Play();
  const auto loudness = [&] {
    Run(players, 0.2);
    recorder.Clear();
    Run(players, 0.2);
    double sum = 0;
    for (const float sample : recorder.Samples()) sum += sample * sample;
    return std::sqrt(sum / static_cast<double>(recorder.Samples().size()));
  };
  EXPECT_NEAR(loudness(), 0.044, 0.004);
  player.SetVolume(0.5);
  EXPECT_NEAR(loudness(), 0.022, 0.002);
  players.SetGlobalVolume(0);
  EXPECT_NEAR(loudness(), 0, 0.0001);
}

}  // namespace
}  // namespace Plotvane
