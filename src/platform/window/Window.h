#pragma once

#include <memory>
#include <string>

#include "platform/graphics/Graphics.h"
#include "platform/window/Input.h"

namespace Plotvane {

struct WindowOptions {
  std::string title = "Plotvane";
  /// In pixels of a usual display; larger where the desktop shows all things larger. On a small display the
  /// window becomes as large as fits in the same shape.
  int width = 1280;
  int height = 720;
  /// Draws the same pictures without showing them anywhere.
  bool headless = false;
};

/// A place to draw and to read the player's input from, shown on the screen or not.
class Window {
 public:
  /// Null with a message for the player in `error` when there is no display or no way to draw.
  static std::unique_ptr<Window> Open(const WindowOptions& options, std::string& error);
  ~Window();
  Window(const Window&) = delete;
  Window& operator=(const Window&) = delete;

  /// In pixels; may change between frames.
  int Width() const;
  int Height() const;
  /// Headless windows take any size at once, windows on a screen as soon as the system agrees.
  void Resize(int width, int height);
  /// Lays it on its longer or its shorter side, as large as was asked for and the display has room, in the
  /// middle. A window that the player has shaped stays as it is.
  void SetLandscape(bool isLandscape);

  Graphics& GetGraphics();
  /// What the player will see. It has the window's size and keeps its picture from frame to frame.
  const RenderTargetPtr& Screen();
  /// Shows the picture, unless it is to be seen already.
  void Present();
  /// Takes the window off the screen, at once.
  void Hide();

  /// Takes in what happened since the last call. Tests may change the result before the next frame.
  void PollInput();
  Input& CurrentInput();
  /// Whether the player or the system asked to close the window.
  bool WantsToClose() const;
  /// Whether the window is hidden or another application has taken over.
  bool IsPaused() const;

  /// The system may switch the screen off when nobody touches anything, unless it is kept on.
  void KeepScreenOn(bool on);

  /// Letters arrive as text from now on; `area` is where they will appear, in pixels.
  void StartTextInput(const Rect& area);
  void StopTextInput();
  std::string GetClipboard() const;
  void SetClipboard(const std::string& text);

 private:
  struct State;

  explicit Window(std::unique_ptr<State> state);
  /// Pixels for each point of a usual desktop screen: 1 there, 2 or 3 on a phone.
  float PixelDensity() const;

  std::unique_ptr<State> state;
};

}  // namespace Plotvane
