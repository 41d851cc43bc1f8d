#include <stdexcept>

#include <GLES3/gl3.h>

#include "VideoTest.h"
#include "video/AndroidDevice.h"

namespace Plotvane {
namespace {

using namespace Testing;
using testing::ElementsAre;
using testing::IsEmpty;

/// Paints what the Java player and the library of a device would.
struct Device : AndroidDevice {
  struct Player : JavaObject {
    Device& device;
    GLuint texture = 0;

    explicit Player(Device& device) : device(device) {}
    ~Player() override { device.calls.push_back("~Player"); }
    JavaValue Call(const std::string& method, const std::vector<JavaValue>&) override {
      if (method == "isReady") return device.ready;
      if (method == "getVideoWidth") return device.width;
      if (method == "getVideoHeight") return device.width / 2;
      if (method == "updateGLES") return Paint();
      device.calls.push_back(method);
      if (method == "videoWithPath" || method == "videoWithData") {
        if (device.broken) throw std::runtime_error("broken");
        return true;
      }
      if (method == "createGLESTexture") {
        glGenTextures(1, &texture);
        return static_cast<int>(texture);
      }
      if (method == "releaseSurface") glDeleteTextures(1, &texture);
      return {};
    }
    bool Paint() {
      const std::vector<std::uint32_t> pixels(static_cast<std::size_t>(device.width * device.width / 2),
                                              device.color);
      glBindTexture(GL_TEXTURE_2D, texture);
      glTexImage2D(GL_TEXTURE_2D, 0, GL_RGBA, device.width, device.width / 2, 0, GL_RGBA, GL_UNSIGNED_BYTE,
                   pixels.data());
      return true;
    }
  };
  struct Copy {
    int width = 0, height = 0;
    GLuint source = 0, target = 0, framebuffer = 0;
  };

  std::shared_ptr<JavaObject> Construct(const std::string&) override {
    return std::make_shared<Player>(*this);
  }
  JavaValue CallStatic(const std::string& className, const std::string& method) override {
    return className == "com.Quorin.nativevideoplayer.NativeVideoPlayer" && method == "isAvailable";
  }
  void IssueRenderEvent(RenderEventCallback callback, int id) override { events.emplace_back(callback, id); }
  const BlitLibrary& Blit() override {
    static const BlitLibrary library{
        []() -> void* { return new Copy; },
        [](void* blit, int width, int height, int source) {
          Copy& copy = *static_cast<Copy*>(blit);
          copy = {width, height, static_cast<GLuint>(source)};
          glGenTextures(1, &copy.target);
          glBindTexture(GL_TEXTURE_2D, copy.target);
          glTexStorage2D(GL_TEXTURE_2D, 1, GL_RGBA8, width, height);
          glGenFramebuffers(1, &copy.framebuffer);
          return static_cast<int>(copy.target);
        },
        [](void* blit) {
          const Copy& copy = *static_cast<Copy*>(blit);
          glBindFramebuffer(GL_READ_FRAMEBUFFER, copy.framebuffer);
          glFramebufferTexture2D(GL_READ_FRAMEBUFFER, GL_COLOR_ATTACHMENT0, GL_TEXTURE_2D, copy.source, 0);
          glBindTexture(GL_TEXTURE_2D, copy.target);
          glCopyTexSubImage2D(GL_TEXTURE_2D, 0, 0, 0, 0, 0, copy.width, copy.height);
        },
        [](void* blit) {
          Copy* copy = static_cast<Copy*>(blit);
          glDeleteTextures(1, &copy->target);
          glDeleteFramebuffers(1, &copy->framebuffer);
          delete copy;
        }};
    return library;
  }
  void Draw() {
    for (const auto& [callback, id] : std::exchange(events, {})) callback(id);
  }

  std::vector<std::string> calls;
  std::vector<std::pair<RenderEventCallback, int>> events;
  bool ready = false, broken = false;
  int width = 0;
  std::uint32_t color = 0xff0000ff;
};

class AndroidVideoTest : public VideoTest {
 protected:
  void Frames(int count) {
    for (; count > 0; --count) {
      players.Update(Frame);
      device.Draw();
    }
  }

  Device device;
  VideoPlayers players{[this] {
    dependencies.android = {std::shared_ptr<void>(), &device};
    return dependencies;
  }()};
  NativeVideoPlayer player{players};
};

TEST_F(AndroidVideoTest, ShowsWhatTheDevicePlays) {
  ASSERT_TRUE(player.LoadData(AsBytes("clip"), true, {}));
  player.Play();
  Frames(2);
  device.ready = true;
  Frames(2);
  EXPECT_THAT(device.calls, ElementsAre("videoWithData")) << "the size is not known yet";
  device.width = 8;
  Frames(2);
  ASSERT_TRUE(player.Texture());
  EXPECT_EQ(player.Width(), 8);
  EXPECT_EQ(player.Height(), 4);
  EXPECT_THAT(HalfColor(player.Texture(), true), IsColor(Red));
  device.color = 0xff00ff00;
  Frames(1);
  EXPECT_THAT(HalfColor(player.Texture(), true), IsColor(Green));
  player.Pause();
  EXPECT_THAT(device.calls, ElementsAre("videoWithData", "createGLESTexture", "playVideo", "pauseVideo"));

  device.calls.clear();
  player.Play();
  player.Release();
  Frames(3);
  EXPECT_THAT(device.calls, ElementsAre("playVideo", "stopVideo")) << "the last frames may still show it";
  Frames(1);
  EXPECT_THAT(device.calls,
              ElementsAre("playVideo", "stopVideo", "releaseVideo", "releaseSurface", "~Player"));
}

TEST_F(AndroidVideoTest, NothingIsLeftWhenItEndsBeforeItsFirstPicture) {
  device.ready = true;
  device.width = 8;
  ASSERT_TRUE(player.Load("/dev/null", true, {}));
  players.Update(Frame);  // asks the thread that draws, which has no time yet
  player.Release();
  for (int i = 0; i < 4; ++i) players.Update(Frame);
  device.Draw();
  EXPECT_THAT(device.calls,
              ElementsAre("videoWithPath", "releaseVideo", "createGLESTexture", "releaseSurface", "~Player"));

  device.calls.clear();
  device.broken = true;
  EXPECT_FALSE(player.Load("/dev/null", true, {}));
  EXPECT_THAT(device.calls, ElementsAre("videoWithPath", "~Player"));
  EXPECT_THAT(problems, ElementsAre("unable to load android video broken"));
}

TEST_F(AndroidVideoTest, FilesCanBeKeptFromTheDevice) {
  const auto file = folder.path / "clip.mp4";
  MakeClip(file, TwoColorClip(70, 50, 0.2, 1) + " -pix_fmt yuv420p");
  players.ForceEngineBackend(true);
  ASSERT_TRUE(player.Load(file, true, {}));
  Frames(1);
  EXPECT_EQ(player.Width(), 70);
  EXPECT_THAT(device.calls, IsEmpty());
  ASSERT_TRUE(player.LoadData(AsBytes("clip"), true, {}));
  EXPECT_THAT(device.calls, ElementsAre("videoWithData"));
}

}  // namespace
}  // namespace Plotvane
