#include <chrono>
#include <csignal>
#include <cstdlib>
#include <fstream>

#include <SDL.h>
#include <unistd.h>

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

struct Recorder : FrameListener {
  explicit Recorder(std::function<void(float)> onFrame) : onFrame(std::move(onFrame)) {}
  void OnFrame(float seconds) override { onFrame(seconds); }
  void OnPause(bool paused) override { pauses.push_back(paused); }
  std::function<void(float)> onFrame;
  std::vector<bool> pauses;
};

}  // namespace

TEST(Window, SaysThatThereIsNoDisplay) {
  Environment environment;
  for (const char* name : {"SDL_VIDEODRIVER", "DISPLAY", "WAYLAND_DISPLAY"}) environment.Set(name, nullptr);
  std::string error;
  EXPECT_FALSE(Window::Open({}, error));
  EXPECT_THAT(error, testing::HasSubstr("no display"));
  EXPECT_TRUE(Window::Open({.headless = true}, error)) << error;
}

TEST(Window, HeadlessOnesTakeAnySize) {
  const auto window = OpenHeadless(30, 40);
  window->Resize(3000, 50);
  EXPECT_EQ(window->Screen()->Width(), 3000);
  Painter(window->GetGraphics(), window->Screen(), {}).Clear({1, 0, 0, 1});
  EXPECT_THAT(PixelAt(window->GetGraphics().ReadPixels(*window->Screen()), 2999, 49), IsColor({255, 0, 0}));
}

TEST(FrameLoop, FixedFramesRunAsFastAsTheyCan) {
  const auto window = OpenHeadless(16, 16);
  FrameLoop loop(*window, {.fixedSeconds = 60});
  float hours = 0;
  Recorder listener([&](float seconds) {
    hours += seconds / 3600;
    if (hours > 0.999f) loop.Stop();
  });
  const auto start = std::chrono::steady_clock::now();
  loop.Run(listener);
  EXPECT_NEAR(hours, 1, 1e-3);
  EXPECT_LT(std::chrono::steady_clock::now() - start, std::chrono::seconds(20));
}

TEST(FrameLoop, KeepsThePaceAndForgetsStalls) {
  const auto window = OpenHeadless(16, 16);
  std::vector<float> times;
  Recorder listener([&](float seconds) {
    times.push_back(seconds);
    if (times.size() == 2) usleep(600'000);
  });
  const auto start = std::chrono::steady_clock::now();
  FrameLoop(*window, {.framesPerSecond = 50}).RunFrames(listener, 12);
  const std::chrono::duration<float> length = std::chrono::steady_clock::now() - start;
  EXPECT_GT(length.count(), 0.6f + 10 * 0.02f - 0.005f);
  EXPECT_NEAR(times[0], 0.02f, 1e-6);
  EXPECT_LT(times[2], 0.34f) << "the story must not leap";
  EXPECT_GT(times[2], 0.3f);
}

TEST(Window, OpensOnRemoteDesktopsThatLackGlx) {
  const VirtualDisplay screen(800, 600, "GLX");
  if (!screen.isAvailable) GTEST_SKIP() << "Xvfb is not installed";
  std::string error;
  EXPECT_TRUE(Window::Open({.width = 400, .height = 300}, error)) << error;
  SDL_ResetHint(SDL_HINT_VIDEO_X11_FORCE_EGL);
}

TEST(Window, TakesClicksAndTypedTextOnAScreenAndRestsWhileHidden) {
  const VirtualDisplay screen(800, 600);
  if (!screen.isAvailable) GTEST_SKIP() << "Xvfb is not installed";
  std::string error;
  const auto window = Window::Open({.width = 400, .height = 300}, error);
  ASSERT_TRUE(window) << error;
  window->StartTextInput({0, 0, 100, 20});

  const auto player = [&](const std::string& actions) {
    const std::string command = "xdotool " + actions;
    EXPECT_EQ(std::system(command.c_str()), 0) << command;
  };
  std::string typed;
  std::vector<Vec2> presses;
  int frames = 0, releases = 0, backs = 0, deletions = 0;
  FrameLoop loop(*window);
  Recorder listener([&](float) {
    Painter(window->GetGraphics(), window->Screen(), {}).Clear({0, 0.5f, 1, 1});
    ++frames;
    const Input& input = window->CurrentInput();
    if (input.pointerPressed) presses.push_back(input.pointer);
    releases += input.pointerReleased;
    backs += input.backPressed;
    deletions += static_cast<int>(std::count(input.keys.begin(), input.keys.end(), EditKey::Backspace));
    typed += input.text;
  });
  const auto playUntil = [&](const std::string& actions, const std::function<bool()>& seen) {
    player(actions);
    for (int frame = 0; frame < 300 && !seen(); ++frame) loop.RunFrames(listener, 1);
  };
  // Windows stand in the middle of the screen: this one from (200, 150) on.
  loop.RunFrames(listener, 3);
  playUntil("mousemove 210 170 click 1", [&] { return releases > 0; });
  playUntil("type 'Hi 7'", [&] { return typed.size() >= 4; });
  playUntil("key BackSpace Escape", [&] { return backs > 0; });

  EXPECT_THAT(presses, testing::ElementsAre(Vec2{10, 279}));
  EXPECT_EQ(releases, 1);
  EXPECT_EQ(typed, "Hi 7");
  EXPECT_EQ(backs, 1);
  EXPECT_EQ(deletions, 1);

  playUntil("search --name Plotvane windowunmap", [&] { return !listener.pauses.empty(); });
  const int before = frames;
  loop.RunFrames(listener, 2);
  EXPECT_EQ(frames, before);
  playUntil("search --name Plotvane windowmap", [&] { return frames > before; });
  EXPECT_THAT(listener.pauses, testing::ElementsAre(true, false));
}

TEST(Window, ThePictureIsShownAgainWhateverHappensToTheWindow) {
  const VirtualDisplay screen(800, 600);
  if (!screen.isAvailable) GTEST_SKIP() << "Xvfb is not installed";
  std::string error;
  const auto window = Window::Open({.width = 400, .height = 300}, error);
  ASSERT_TRUE(window) << error;
  Graphics& graphics = window->GetGraphics();
  FrameLoop loop(*window);
  int frame = 0;
  bool moves = false;
  Recorder listener([&](float) {
    graphics.BeginFrame();
    {
      Painter painter(graphics, window->Screen(), Camera::Pixels(window->Width(), window->Height()));
      painter.Clear({0, 1, 0, 1});
      // The rest stands still, and may be left as it is.
      if (moves)
        painter.DrawQuad(Material(graphics.FindShader("Copy")), nullptr, {}, {50, 50, 20, 10}, {},
                         {1, 0, ++frame % 2 == 0 ? 1.0f : 0.0f, 1});
    }
    graphics.EndFrame();
  });
  const TemporaryFolder folder;
  const std::string file = folder.path / "screen.rgba";
  /// How many pixels of the screen are green.
  const auto seen = [&] {
    const std::string command =
        "ffmpeg -v error -y -f x11grab -draw_mouse 0 -video_size 800x600 -i $DISPLAY -frames:v 1 "
        "-f rawvideo -pix_fmt rgba " +
        file;
    EXPECT_EQ(std::system(command.c_str()), 0);
    std::ifstream stream(file, std::ios::binary);
    const std::string pixels(std::istreambuf_iterator<char>(stream), {});
    int green = 0;
    for (std::size_t i = 0; i < pixels.size(); i += 4)
      green += pixels.compare(i, 3, std::string("\0\xff\0", 3)) == 0;
    return green;
  };
  loop.RunFrames(listener, 5);
  EXPECT_EQ(seen(), 400 * 300);
  for (const bool now : {false, true}) {
    moves = now;
    for (const char* actions : {"windowmove $W -300 150 sleep 0.1 windowmove $W 200 150",
                                "windowunmap --sync $W windowmap --sync $W", "windowsize --sync $W 300 200",
                                "windowsize --sync $W 420 310"}) {
      const std::string command = std::string("W=$(xdotool search --name Plotvane) && xdotool ") + actions;
      loop.RunFrames(listener, 2);
      EXPECT_EQ(std::system(command.c_str()), 0) << command;
      loop.RunFrames(listener, 10);
      EXPECT_EQ(seen(), window->Width() * window->Height() - (moves ? 200 : 0)) << actions;
    }
  }
  EXPECT_EQ(window->Width(), 420);
}

TEST(Window, IsAsMuchLargerAsAllElseOnTheDesktop) {
  const VirtualDisplay screen(800, 600);
  if (!screen.isAvailable) GTEST_SKIP() << "Xvfb is not installed";
  const TemporaryFolder folder;
  std::ofstream(folder.path / "settings") << "Xft.dpi: 192\n";
  Environment environment;
  environment.Set("XENVIRONMENT", (folder.path / "settings").c_str());
  std::string error;
  const auto window = Window::Open({.width = 100, .height = 200}, error);
  ASSERT_TRUE(window) << error;
  EXPECT_EQ(window->Width(), 200);
  EXPECT_EQ(window->Height(), 400);
}

TEST(Window, ClosesWithTheTerminal) {
  const auto window = OpenHeadless(30, 40);
  std::raise(SIGHUP);
  window->PollInput();
  EXPECT_TRUE(window->WantsToClose());
}

TEST(Window, ADisplayThatGoesLeavesTimeForALastAction) {
  if (!VirtualDisplay(800, 600).isAvailable) GTEST_SKIP() << "Xvfb is not installed";
  constexpr int Done = 7;
  const auto play = [] {
    alarm(60);
    auto screen = std::make_unique<VirtualDisplay>(800, 600);
    std::string error;
    const auto window = Window::Open({.width = 400, .height = 300}, error);
    SetDisplayLostHandler([] { std::_Exit(Done); });
    screen.reset();
    while (true) window->PollInput();
  };
  // In a program of its own: other tests have left threads behind.
  GTEST_FLAG_SET(death_test_style, "threadsafe");
  EXPECT_EXIT(play(), testing::ExitedWithCode(Done), "");
}

TEST(Window, AScreenThatWasKeptOnGoesBlankLater) {
  const VirtualDisplay screen(800, 600);
  if (!screen.isAvailable) GTEST_SKIP() << "Xvfb is not installed";
  Environment environment;
  environment.Set("DBUS_SESSION_BUS_ADDRESS", "disabled:");
  std::string error;
  const auto window = Window::Open({.width = 400, .height = 300}, error);
  ASSERT_TRUE(window) << error;
  const ScreenSaver saver;
  const auto goesBlank = [&](int seconds) {
    for (int i = 0; i < 10 * seconds && !saver.IsOn(); ++i, SDL_Delay(100)) window->PollInput();
    return saver.IsOn();
  };
  window->KeepScreenOn(true);
  EXPECT_FALSE(goesBlank(2));
  window->KeepScreenOn(false);
  EXPECT_TRUE(goesBlank(20));
}

TEST(Window, KeepsItsShapeOnASmallScreen) {
  const VirtualDisplay screen(800, 600);
  if (!screen.isAvailable) GTEST_SKIP() << "Xvfb is not installed";
  std::string error;
  const auto window = Window::Open({.width = 600, .height = 1200}, error);
  ASSERT_TRUE(window) << error;
  EXPECT_LE(window->Height(), 600);
  EXPECT_NEAR(window->Height(), 2 * window->Width(), 2);

  // On its side there is more room.
  window->SetLandscape(true);
  for (int i = 0; i < 50 && window->Width() < window->Height(); ++i, SDL_Delay(10)) window->PollInput();
  EXPECT_EQ(window->Width(), 800);
  EXPECT_EQ(window->Height(), 400);
  int x = 0, y = 0;
  SDL_GetWindowPosition(SDL_GL_GetCurrentWindow(), &x, &y);
  EXPECT_EQ(x, 0);
  EXPECT_EQ(y, 100);
}
