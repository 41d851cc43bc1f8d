#include "VideoTest.h"
#include "video/VlcVideoBackend.h"

namespace Plotvane {
namespace {

using namespace Testing;

class VlcVideoTest : public VideoTest {
 protected:
  // Without this, libvlc prints errors about the missing sound card and display.
  VlcVideoTest() { setenv("VLC_VERBOSE", "-1", 1); }
};

/// libvlc follows the real clock. The test therefore waits for the expected frames.
TEST_F(VlcVideoTest, PlaysAndLoopsLocalFile) {
  const auto file = folder.path / "clip.mp4";
  MakeClip(file, TwoColorClip(70, 50, 2, 1) + " -pix_fmt yuv420p");
  VlcVideoBackend backend(window->GetGraphics());
  EXPECT_FALSE(backend.LoadUrl("http://127.0.0.1/clip.mp4", false));
  EXPECT_FALSE(backend.LoadData(AsBytes("clip"), false));
  ASSERT_TRUE(backend.LoadLocal(file, true));
  backend.SetVolume(0);
  const auto runUntil = [&](auto condition) {
    return RunFramesUntil(scheduler, [&] {
      backend.Update(0);
      return condition();
    });
  };
  EXPECT_FALSE(backend.IsReady());
  ASSERT_TRUE(runUntil([&] { return backend.IsReady(); }));
  const TexturePtr texture = backend.GetTexture();
  EXPECT_EQ(texture->Width(), 70);
  EXPECT_EQ(texture->Height(), 50);
  EXPECT_THAT(LowerHalfColor(texture), IsColor(Blue, 12));
  EXPECT_THAT(UpperHalfColor(texture), IsColor(Red, 12));

  backend.Play();
  const auto shows = [&](const Pixel& color) {
    return [&] { return testing::Value(UpperHalfColor(texture), IsColor(color, 12)); };
  };
  EXPECT_TRUE(runUntil(shows(Green)));
  EXPECT_TRUE(runUntil(shows(Red))) << "the video starts again after its end";
  EXPECT_EQ(backend.GetTexture(), texture);
  backend.Stop();
  backend.Release();
  EXPECT_FALSE(backend.GetTexture());
}

TEST_F(VlcVideoTest, CanBeReleasedBeforeFirstFrame) {
  const auto file = folder.path / "clip.mp4";
  MakeClip(file, TwoColorClip(70, 50, 1, 0.5) + " -pix_fmt yuv420p");
  VlcVideoBackend backend(window->GetGraphics());
  ASSERT_TRUE(backend.LoadLocal(file, false));
  backend.Release();
  EXPECT_FALSE(backend.IsReady());
}

}  // namespace
}  // namespace Plotvane
