#include <chrono>
#include <csignal>
#include <cstdlib>
#include <fstream>

#include <SDL.h>

#include "Pixels.h"
#include "ScreenSaver.h"
#include "TemporaryFolder.h"
#include "VirtualDisplay.h"
#include "platform/window/Desktop.h"
#include "platform/window/FrameLoop.h"
#include "platform/window/Window.h"

using namespace Plotvane;
using namespace Plotvane::Testing;

namespace {

/// Calls a function in each frame and records pauses.
struct FrameRecorder : FrameListener {
  explicit FrameRecorder(std::function<void(float)> onFrame) : onFrame(std::move(onFrame)) {}
  void OnFrame(float seconds) override { onFrame(seconds); }
  void OnPause(bool paused) override { pauses.push_back(paused); }
  std::function<void(float)> onFrame;
  std::vector<bool> pauses;
};

/// Tests of windows on a virtual display. They are skipped where Xvfb isn't installed.
struct DisplayTest : testing::Test {
  const VirtualDisplay display{800, 600};

  void SetUp() override {
    if (!display.isAvailable) GTEST_SKIP() << "Xvfb is not installed";
  }
};

std::unique_ptr<Window> OpenOnDisplay(int width, int height) {
  std::string error;
  std::unique_ptr<Window> window = Window::Open({.width = width, .height = height}, error);
  EXPECT_TRUE(window) << error;
  return window;
}

/// Simulates input and window changes on the virtual display.
void RunXdotool(const std::string& arguments) {
  const std::string command = "xdotool " + arguments;
  EXPECT_EQ(std::system(command.c_str()), 0) << command;
}

/// Takes a screenshot of the virtual display and counts its pure green pixels.
int CountGreenPixels() {
  const TemporaryFolder folder;
  const std::string file = folder.path / "screen.rgba";
  const std::string command =
      "ffmpeg -v error -y -f x11grab -draw_mouse 0 -video_size 800x600 -i $DISPLAY -frames:v 1 "
      "-f rawvideo -pix_fmt rgba " +
      file;
  EXPECT_EQ(std::system(command.c_str()), 0);
  std::ifstream stream(file, std::ios::binary);
  const std::string pixels(std::istreambuf_iterator<char>(stream), {});
  const std::string greenWithoutAlpha("\0\xff\0", 3);
  int count = 0;
  for (std::size_t i = 0; i < pixels.size(); i += 4)
    if (pixels.compare(i, 3, greenWithoutAlpha) == 0) ++count;
  return count;
}

}  // namespace

// --- Headless windows

TEST(Window, ReportsMissingDisplay) {
  Environment environment;
  for (const char* name : {"SDL_VIDEODRIVER", "DISPLAY", "WAYLAND_DISPLAY"}) environment.Set(name, nullptr);
  std::string error;
  EXPECT_FALSE(Window::Open({}, error));
  EXPECT_THAT(error, testing::HasSubstr("no display"));
  EXPECT_TRUE(Window::Open({.headless = true}, error)) << error;
}

TEST(Window, HeadlessWindowCanBeLargerThanAnyDisplay) {
  const auto window = OpenHeadless(30, 40);
  window->Resize(3000, 50);
  EXPECT_EQ(window->BackBuffer()->Width(), 3000);
  Painter(window->GetGraphics(), window->BackBuffer(), {}).Clear({1, 0, 0, 1});
  EXPECT_THAT(PixelAt(window->GetGraphics().ReadPixels(*window->BackBuffer()), 2999, 49),
              IsColor({255, 0, 0}));
}

TEST(Window, ClosesWhenTerminalIsClosed) {
  const auto window = OpenHeadless(30, 40);
  std::raise(SIGHUP);
  window->PollInput();
  EXPECT_TRUE(window->IsCloseRequested());
}

// --- Frame loop

TEST(FrameLoop, DoesNotWaitBetweenFramesWithFixedTimeStep) {
  const auto window = OpenHeadless(16, 16);
  FrameLoop loop(*window, {.fixedTimeStep = 60});
  float hours = 0;
  FrameRecorder listener([&](float seconds) {
    hours += seconds / 3600;
    if (hours > 0.999f) loop.Stop();
  });
  const auto start = std::chrono::steady_clock::now();
  loop.Run(listener);
  EXPECT_NEAR(hours, 1, 1e-3);
  EXPECT_LT(std::chrono::steady_clock::now() - start, std::chrono::seconds(20));
}

TEST(FrameLoop, LimitsFrameRateAndFrameTime) {
  const auto window = OpenHeadless(16, 16);
  std::vector<float> frameTimes;
  FrameRecorder listener([&](float seconds) {
    frameTimes.push_back(seconds);
    const bool isSlowFrame = frameTimes.size() == 2;
    if (isSlowFrame) std::this_thread::sleep_for(std::chrono::milliseconds(600));
  });
  const auto start = std::chrono::steady_clock::now();
  FrameLoop(*window, {.framesPerSecond = 50}).RunFrames(listener, 12);
  const std::chrono::duration<float> duration = std::chrono::steady_clock::now() - start;
  EXPECT_GT(duration.count(), 0.6f + 10 * 0.02f - 0.005f) << "one slow frame and ten of 20 ms";
  EXPECT_NEAR(frameTimes[0], 0.02f, 1e-6);
  EXPECT_LT(frameTimes[2], 0.34f) << "the story must not skip ahead after a slow frame";
  EXPECT_GT(frameTimes[2], 0.3f);
}

// --- Windows on a display

TEST(Window, OpensOnDisplayWithoutGlx) {
  const VirtualDisplay display(800, 600, "GLX");
  if (!display.isAvailable) GTEST_SKIP() << "Xvfb is not installed";
  EXPECT_TRUE(OpenOnDisplay(400, 300));
  SDL_ResetHint(SDL_HINT_VIDEO_X11_FORCE_EGL);
}

TEST_F(DisplayTest, ReceivesInputWhileVisibleAndPausesWhileHidden) {
  const auto window = OpenOnDisplay(400, 300);
  ASSERT_TRUE(window);
  window->StartTextInput({0, 0, 100, 20});

  std::string typedText;
  std::vector<Vec2> presses;
  int frameCount = 0, releaseCount = 0, backCount = 0, backspaceCount = 0;
  FrameLoop loop(*window);
  FrameRecorder listener([&](float) {
    Painter(window->GetGraphics(), window->BackBuffer(), {}).Clear({0, 0.5f, 1, 1});
    ++frameCount;
    const Input& input = window->CurrentInput();
    if (input.pointerPressed) presses.push_back(input.pointer);
    if (input.pointerReleased) ++releaseCount;
    if (input.backPressed) ++backCount;
    backspaceCount += static_cast<int>(std::ranges::count(input.keys, EditKey::Backspace));
    typedText += input.text;
  });
  const auto runFramesUntil = [&](const std::function<bool()>& condition) {
    for (int frame = 0; frame < 300 && !condition(); ++frame) loop.RunFrames(listener, 1);
  };
  loop.RunFrames(listener, 3);
  // The window is centered on the display, so its upper left corner is at (200, 150).
  RunXdotool("mousemove 210 170 click 1");
  runFramesUntil([&] { return releaseCount > 0; });
  RunXdotool("type 'Hi 7'");
  runFramesUntil([&] { return typedText.size() >= 4; });
  RunXdotool("key BackSpace Escape");
  runFramesUntil([&] { return backCount > 0; });
  EXPECT_THAT(presses, testing::ElementsAre(Vec2{10, 279}));
  EXPECT_EQ(releaseCount, 1);
  EXPECT_EQ(typedText, "Hi 7");
  EXPECT_EQ(backCount, 1);
  EXPECT_EQ(backspaceCount, 1);

  RunXdotool("search --name Plotvane windowunmap");
  runFramesUntil([&] { return !listener.pauses.empty(); });
  const int frameCountAtPause = frameCount;
  loop.RunFrames(listener, 2);
  EXPECT_EQ(frameCount, frameCountAtPause);
  RunXdotool("search --name Plotvane windowmap");
  runFramesUntil([&] { return frameCount > frameCountAtPause; });
  EXPECT_THAT(listener.pauses, testing::ElementsAre(true, false));
}

TEST_F(DisplayTest, RedrawsAfterWindowIsMovedResizedOrShownAgain) {
  const auto window = OpenOnDisplay(400, 300);
  ASSERT_TRUE(window);
  Graphics& graphics = window->GetGraphics();
  FrameLoop loop(*window);
  int frame = 0;
  bool isAnimated = false;
  // Draws a green background, which never changes. If `isAnimated`, a small area in front of it changes its
  // color in each frame.
  constexpr Rect animatedArea{50, 50, 20, 10};
  constexpr int animatedPixels = 20 * 10;
  FrameRecorder listener([&](float) {
    graphics.BeginFrame();
    {
      Painter painter(graphics, window->BackBuffer(), Camera::PixelSpace(window->Width(), window->Height()));
      painter.Clear({0, 1, 0, 1});
      const float blue = ++frame % 2 == 0 ? 1.0f : 0.0f;
      if (isAnimated)
        painter.DrawQuad(Material(graphics.FindShader("Copy")), nullptr, {}, animatedArea, {},
                         {1, 0, blue, 1});
    }
    graphics.EndFrame();
  });
  loop.RunFrames(listener, 5);
  EXPECT_EQ(CountGreenPixels(), 400 * 300);
  for (const bool animated : {false, true}) {
    isAnimated = animated;
    for (const char* change : {"windowmove $W -300 150 sleep 0.1 windowmove $W 200 150",
                               "windowunmap --sync $W windowmap --sync $W", "windowsize --sync $W 300 200",
                               "windowsize --sync $W 420 310"}) {
      loop.RunFrames(listener, 2);
      const std::string command = std::string("W=$(xdotool search --name Plotvane) && xdotool ") + change;
      EXPECT_EQ(std::system(command.c_str()), 0) << command;
      loop.RunFrames(listener, 10);
      const int greenPixels = window->Width() * window->Height() - (isAnimated ? animatedPixels : 0);
      EXPECT_EQ(CountGreenPixels(), greenPixels) << change;
    }
  }
  EXPECT_EQ(window->Width(), 420);
}

TEST_F(DisplayTest, AppliesDesktopScaleToWindowSize) {
  const TemporaryFolder folder;
  std::ofstream(folder.path / "settings") << "Xft.dpi: 192\n";
  Environment environment;
  environment.Set("XENVIRONMENT", (folder.path / "settings").c_str());
  const auto window = OpenOnDisplay(100, 200);
  ASSERT_TRUE(window);
  EXPECT_EQ(window->Width(), 200);
  EXPECT_EQ(window->Height(), 400);
}

TEST_F(DisplayTest, FitsWindowToDisplayAndKeepsAspectRatio) {
  const auto window = OpenOnDisplay(600, 1200);
  ASSERT_TRUE(window);
  EXPECT_LE(window->Height(), 600);
  EXPECT_NEAR(window->Height(), 2 * window->Width(), 2);

  // In landscape format, the width is the limit and the window can be larger.
  window->SetLandscape(true);
  for (int i = 0; i < 50 && window->Width() < window->Height(); ++i, SDL_Delay(10)) window->PollInput();
  EXPECT_EQ(window->Width(), 800);
  EXPECT_EQ(window->Height(), 400);
  int x = 0, y = 0;
  SDL_GetWindowPosition(SDL_GL_GetCurrentWindow(), &x, &y);
  EXPECT_EQ(x, 0);
  EXPECT_EQ(y, 100);
}

TEST(Window, CallsHandlerWhenDisplayServerConnectionIsLost) {
  if (!VirtualDisplay(800, 600).isAvailable) GTEST_SKIP() << "Xvfb is not installed";
  constexpr int HandlerExitCode = 7;
  const auto loseDisplay = [] {
    alarm(60);  // ends the process if it hangs
    auto display = std::make_unique<VirtualDisplay>(800, 600);
    const auto window = OpenOnDisplay(400, 300);
    SetDisplayLostHandler([] { std::_Exit(HandlerExitCode); });
    display.reset();
    while (true) window->PollInput();
  };
  // Starts a new process instead of a fork of this one, in which earlier tests have left threads behind.
  GTEST_FLAG_SET(death_test_style, "threadsafe");
  EXPECT_EXIT(loseDisplay(), testing::ExitedWithCode(HandlerExitCode), "");
}

TEST_F(DisplayTest, KeepScreenOnInhibitsScreenSaver) {
  Environment environment;
  environment.Set("DBUS_SESSION_BUS_ADDRESS", "disabled:");
  const auto window = OpenOnDisplay(400, 300);
  ASSERT_TRUE(window);
  const ScreenSaver screenSaver;
  const auto startsWithin = [&](int seconds) {
    for (int i = 0; i < 10 * seconds && !screenSaver.IsRunning(); ++i, SDL_Delay(100)) window->PollInput();
    return screenSaver.IsRunning();
  };
  window->KeepScreenOn(true);
  EXPECT_FALSE(startsWithin(2));
  window->KeepScreenOn(false);
  EXPECT_TRUE(startsWithin(20));
}
