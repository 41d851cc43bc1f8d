/*
 * Tests playback through Android's Java player, with a fake device in place of Java and the render
 * thread. The fake player fills a texture with one color, a blit object copies it to a second
 * texture, and the tests compare the color that the video player presents. Work for the render
 * thread is queued and runs only when a test asks for it, so a test can also hold it back. The
 * recorded Java calls then show the order in which the player was loaded, started and released.
 */
#include <stdexcept>

#include <GLES3/gl3.h>

#include "VideoTest.h"
#include "video/AndroidDevice.h"

namespace Plotvane {
namespace {

using namespace Testing;
using testing::ElementsAre;
using testing::IsEmpty;

/// A fake Android device. Its video player shows a single color. `calls` has the calls of the Java methods.
struct FakeDevice : AndroidDevice {
  struct Player : JavaObject {
    FakeDevice& device;
    GLuint texture = 0;

    explicit Player(FakeDevice& device) : device(device) {}
    ~Player() override { device.calls.push_back("~Player"); }
    // Queries about the state and updates of the texture aren't recorded, the other calls are.
    // Recording comes before the possible exception, so a failed load appears in `calls` as well.
    JavaValue Call(const std::string& method, const std::vector<JavaValue>&) override {
      if (method == "isReady") return device.isPlayerReady;
      if (method == "getVideoWidth") return device.videoWidth;
      if (method == "getVideoHeight") return device.videoWidth / 2;
      if (method == "updateGLES") return UpdateTexture();
      device.calls.push_back(method);
      if (method == "videoWithPath" || method == "videoWithData") {
        if (device.failsToLoad) throw std::runtime_error("broken");
        return true;
      }
      if (method == "createGLESTexture") {
        glGenTextures(1, &texture);
        return static_cast<int>(texture);
      }
      if (method == "releaseSurface") glDeleteTextures(1, &texture);
      return {};
    }
    bool UpdateTexture() {
      // Width 8 gives 8 * 8 / 2 = 32 pixels for 8 x 4. An odd width gives a few more than needed:
      // 12 instead of 10 for width 5.
      const std::vector<std::uint32_t> pixels(
          static_cast<std::size_t>(device.videoWidth * device.videoWidth / 2), device.color);
      glBindTexture(GL_TEXTURE_2D, texture);
      glTexImage2D(GL_TEXTURE_2D, 0, GL_RGBA, device.videoWidth, device.videoWidth / 2, 0, GL_RGBA,
                   GL_UNSIGNED_BYTE, pixels.data());
      return true;
    }
  };
  /// A texture that receives copies of another one, as the device's blit library creates them.
  struct TextureCopy {
    int width, height;
    GLuint source, target = 0, framebuffer = 0;

    TextureCopy(int width, int height, GLuint source) : width(width), height(height), source(source) {
      glGenTextures(1, &target);
      glBindTexture(GL_TEXTURE_2D, target);
      glTexStorage2D(GL_TEXTURE_2D, 1, GL_RGBA8, width, height);
      glGenFramebuffers(1, &framebuffer);
    }
    // `source` belongs to the player, which deletes it in `releaseSurface`, so only the copy and
    // the framebuffer go here.
    ~TextureCopy() {
      glDeleteTextures(1, &target);
      glDeleteFramebuffers(1, &framebuffer);
    }
    // Copies from the framebuffer that reads `source` into the texture that is bound, so both
    // bindings have to be set first. They stay changed afterwards.
    void Update() const {
      glBindFramebuffer(GL_READ_FRAMEBUFFER, framebuffer);
      glFramebufferTexture2D(GL_READ_FRAMEBUFFER, GL_COLOR_ATTACHMENT0, GL_TEXTURE_2D, source, 0);
      glBindTexture(GL_TEXTURE_2D, target);
      glCopyTexSubImage2D(GL_TEXTURE_2D, 0, 0, 0, 0, 0, width, height);
    }
  };
  using TextureCopyPtr = std::unique_ptr<TextureCopy>;

  std::shared_ptr<JavaObject> Construct(const std::string&) override {
    return std::make_shared<Player>(*this);
  }
  JavaValue CallStatic(const std::string& className, const std::string& method) override {
    return className == "com.Quorin.nativevideoplayer.NativeVideoPlayer" && method == "isAvailable";
  }
  void RunOnRenderThread(RenderEventCallback callback, int id) override { events.emplace_back(callback, id); }
  // A handle points to a pointer because the copy can't be created before `Initialize` supplies
  // the size. Until then the inner pointer is empty: the handle can already be destroyed, but
  // `Update` needs the copy.
  const BlitFunctions& GetBlitFunctions() override {
    static const BlitFunctions blitFunctions{
        .NativeVideoPlayerBlit_Create = []() -> void* { return new TextureCopyPtr; },
        .NativeVideoPlayerBlit_Initialize =
            [](void* blit, int width, int height, int source) {
              auto& copy = *static_cast<TextureCopyPtr*>(blit);
              copy = std::make_unique<TextureCopy>(width, height, static_cast<GLuint>(source));
              return static_cast<int>(copy->target);
            },
        .NativeVideoPlayerBlit_Update = [](void* blit) { (*static_cast<TextureCopyPtr*>(blit))->Update(); },
        .NativeVideoPlayerBlit_Destroy = [](void* blit) { delete static_cast<TextureCopyPtr*>(blit); }};
    return blitFunctions;
  }
  void RunRenderThread() {
    // Empties the queue before the first callback runs. What a callback queues waits for the next
    // call and can't disturb the loop.
    for (const auto& [callback, id] : std::exchange(events, {})) callback(id);
  }

  std::vector<std::string> calls;
  std::vector<std::pair<RenderEventCallback, int>> events;
  bool isPlayerReady = false, failsToLoad = false;
  /// 0 while the player doesn't know the size yet. The height is half the width.
  int videoWidth = 0;
  // The lowest byte is the red channel on a little-endian machine, so this is opaque red.
  std::uint32_t color = 0xff0000ff;
};

class AndroidVideoTest : public VideoTest {
 protected:
  void RunFrames(int count) {
    for (int i = 0; i < count; ++i) {
      players.Update(FrameSeconds);
      device.RunRenderThread();
    }
  }

  FakeDevice device;
  // The lambda puts the fake device into `dependencies` before `players` is constructed from them.
  // `device` has to be declared first because Java players write to its `calls` even when they are
  // destroyed.
  VideoPlayers players{[this] {
    dependencies.android = {std::shared_ptr<void>(), &device};
    return dependencies;
  }()};
  NativeVideoPlayer player{players};
};

TEST_F(AndroidVideoTest, ShowsFramesOfNativePlayer) {
  ASSERT_TRUE(player.LoadData(AsBytes("clip"), true, {}));
  player.Play();
  RunFrames(2);
  device.isPlayerReady = true;
  RunFrames(2);
  EXPECT_THAT(device.calls, ElementsAre("videoWithData"))
      << "the player doesn't know the size of the video yet";
  // `Play` was called long before, but the start has to wait until the size is known and the
  // texture exists.
  device.videoWidth = 8;
  RunFrames(2);
  ASSERT_TRUE(player.Texture());
  EXPECT_EQ(player.Width(), 8);
  EXPECT_EQ(player.Height(), 4);
  EXPECT_THAT(UpperHalfColor(player.Texture()), IsColor(Red));
  device.color = 0xff00ff00;
  RunFrames(1);
  EXPECT_THAT(UpperHalfColor(player.Texture()), IsColor(Green));
  player.Pause();
  EXPECT_THAT(device.calls, ElementsAre("videoWithData", "createGLESTexture", "playVideo", "pauseVideo"));

  device.calls.clear();
  player.Play();
  player.Release();
  // `Release` stops the video at once, but the Java player and its texture are kept for these
  // three frames. The fourth one frees them.
  RunFrames(3);
  EXPECT_THAT(device.calls, ElementsAre("playVideo", "stopVideo"))
      << "the frames that are being drawn may still use the texture";
  RunFrames(1);
  EXPECT_THAT(device.calls,
              ElementsAre("playVideo", "stopVideo", "releaseVideo", "releaseSurface", "~Player"));
}

TEST_F(AndroidVideoTest, CleansUpIfReleasedBeforeFirstFrame) {
  device.isPlayerReady = true;
  device.videoWidth = 8;
  ASSERT_TRUE(player.Load("/dev/null", true, {}));
  players.Update(FrameSeconds);  // Requests the texture, but the render thread doesn't run yet.
  player.Release();
  for (int i = 0; i < 4; ++i) players.Update(FrameSeconds);
  // All queued work runs now, in its order. The texture is therefore created although the player
  // was released, and has to be deleted again right afterwards.
  device.RunRenderThread();
  EXPECT_THAT(device.calls,
              ElementsAre("videoWithPath", "releaseVideo", "createGLESTexture", "releaseSurface", "~Player"));

  device.calls.clear();
  device.failsToLoad = true;
  EXPECT_FALSE(player.Load("/dev/null", true, {}));
  EXPECT_THAT(device.calls, ElementsAre("videoWithPath", "~Player"));
  EXPECT_THAT(log.problems, ElementsAre("unable to load android video broken"));
}

TEST_F(AndroidVideoTest, PlaysFilesWithEngineBackendIfForced) {
  const auto file = folder.path / "clip.mp4";
  MakeClip(file, TwoColorClip(70, 50, 0.2, 1) + " -pix_fmt yuv420p");
  players.ForceEngineBackend(true);
  ASSERT_TRUE(player.Load(file, true, {}));
  RunFrames(1);
  EXPECT_EQ(player.Width(), 70);
  EXPECT_THAT(device.calls, IsEmpty());
  // Forcing applies only to files: data in memory still goes to the device. The bytes needn't be a
  // real video because the fake player doesn't look at them.
  ASSERT_TRUE(player.LoadData(AsBytes("clip"), true, {}));
  EXPECT_THAT(device.calls, ElementsAre("videoWithData"));
}

}  // namespace
}  // namespace Plotvane
