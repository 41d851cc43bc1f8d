#pragma once

#include <memory>
#include <string>

#include "platform/graphics/Graphics.h"
#include "platform/window/Input.h"

namespace Plotvane {

struct WindowOptions {
  std::string title = "Plotvane";
  /// Size in pixels at a display scale of 100 %. On a scaled desktop, the window is enlarged accordingly. If
  /// it doesn't fit on the display, it becomes smaller and keeps its aspect ratio.
  int width = 1280;
  int height = 720;
  /// Renders offscreen, without a display.
  bool headless = false;
};

/// A window with its graphics context and the player's input. Can also be headless.
class Window {
 public:
  /// Returns null if there is no display or no graphics support. `error` is then a message for the player.
  static std::unique_ptr<Window> Open(const WindowOptions& options, std::string& error);
  ~Window();
  Window(const Window&) = delete;
  Window& operator=(const Window&) = delete;

  /// The size of the window in pixels. It can change in `PollInput`.
  int Width() const;
  int Height() const;
  /// Headless windows change their size immediately, others when the system has processed the request.
  void Resize(int width, int height);
  /// Switches between landscape and portrait orientation: swaps width and height, fits the window to the
  /// display and centers it. Does nothing if the player has resized the window.
  void SetLandscape(bool isLandscape);

  Graphics& GetGraphics();
  /// Returns the render target that `Present` shows. It has the window's size and keeps its content between
  /// frames.
  const RenderTargetPtr& BackBuffer();
  /// Shows the content of `BackBuffer` in the window if it has changed.
  void Present();
  void Hide();

  /// Reads the events since the last call. Tests may change `CurrentInput` afterwards.
  void PollInput();
  Input& CurrentInput();
  /// Whether the player or the system has asked to close the window.
  bool IsCloseRequested() const;
  /// Whether the application is paused: its window was minimized or hidden or, on mobile devices, it is in
  /// the background. Headless windows never pause.
  bool IsPaused() const;

  /// Prevents the screen saver from starting, or allows it again.
  void KeepScreenOn(bool on);

  /// Starts to report typed characters in `Input::text`. `area`: the text field in pixels, for placing the
  /// window of an input method.
  void StartTextInput(const Rect& area);
  void StopTextInput();
  std::string GetClipboard() const;
  void SetClipboard(const std::string& text);

 private:
  struct State;

  explicit Window(std::unique_ptr<State> state);
  /// Returns 1 on most desktops, 2 or 3 on phones. Points are the unit of window sizes and mouse events.
  float PixelsPerPoint() const;

  std::unique_ptr<State> state;
};

}  // namespace Plotvane
