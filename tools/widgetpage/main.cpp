// Shows every widget in a window:  widgetpage [WIDTH HEIGHT [PICTURE.png]]
// With the name of a picture, draws the page into that file instead.
#include <cstdlib>
#include <iostream>

#include "WidgetPage.h"
#include "base/Assets.h"
#include "platform/text/DefaultFont.h"
#include "platform/ui/Canvas.h"
#include "platform/window/FrameLoop.h"
#include "platform/window/Window.h"

namespace {

using namespace Plotvane;

int Fail(const std::string& message) {
  std::cerr << message << '\n';
  return EXIT_FAILURE;
}

class Show : public FrameListener {
 public:
  Show(Window& window, Ui::Canvas& canvas, const Ui::WidgetPage& page, FrameLoop& loop)
      : window(window), canvas(canvas), page(page), loop(loop) {}

  void OnFrame(float seconds) override {
    canvas.SetSize(window.Width(), window.Height());
    canvas.Update(seconds, window.CurrentInput());
    canvas.Draw(window.Screen());
    if (page.WantsToLeave()) loop.Stop();
  }

 private:
  Window& window;
  Ui::Canvas& canvas;
  const Ui::WidgetPage& page;
  FrameLoop& loop;
};

}  // namespace

int main(int argc, char** argv) {
  const bool drawsFile = argc > 3;
  WindowOptions options{.title = "Widgets", .width = 720, .height = 1280, .headless = drawsFile};
  if (argc > 2) {
    options.width = std::atoi(argv[1]);
    options.height = std::atoi(argv[2]);
  }
  std::string error;
  const auto window = Window::Open(options, error);
  if (!window) return Fail(error);
  const auto font = LoadDefaultFont(error);
  if (!font) std::cerr << error << '\n';

  Ui::Canvas canvas(window->GetGraphics(), font);
  canvas.TakeTextsFrom(*window);

  Ui::LayoutReader layouts;
  if (error = layouts.ReadStyles(AssetPath("layouts/styles.xml")); !error.empty()) return Fail(error);
  const auto page = Ui::WidgetPage::Open(canvas, layouts, error);
  if (!page) return Fail(error);

  FrameLoop loop(*window);
  Show show(*window, canvas, *page, loop);
  if (!drawsFile) {
    loop.Run(show);
    return EXIT_SUCCESS;
  }
  loop.RunFrames(show, 20);
  error = SavePng(window->GetGraphics().ReadPixels(*window->Screen()), argv[3]);
  return error.empty() ? EXIT_SUCCESS : Fail(error);
}
