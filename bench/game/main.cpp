// What the story screen costs: the frame that opens a long backlog, scrolling it, and a frame while a line
// types.
#include <chrono>
#include <cstdio>
#include <cstdlib>
#include <functional>

#include "platform/text/DefaultFont.h"
#include "platform/window/Window.h"
#include "ui/game/GameUIView.h"

namespace {

using namespace Plotvane;

void Measure(const char* name, int times, const std::function<void()>& work) {
  work();
  const auto begin = std::chrono::steady_clock::now();
  for (int i = 0; i < times; ++i) work();
  const std::chrono::duration<double, std::milli> taken = std::chrono::steady_clock::now() - begin;
  std::printf("%-44s %8.3f ms\n", name, taken.count() / times);
}

}  // namespace

int main() {
  std::string error;
  const auto font = LoadDefaultFont(error);
  const auto window = font ? Window::Open({.width = 720, .height = 1280, .headless = true}, error) : nullptr;
  if (!window) {
    std::fprintf(stderr, "%s\n", error.c_str());
    return EXIT_FAILURE;
  }
  Ui::Canvas canvas(window->GetGraphics(), font);
  canvas.SetSize(window->Width(), window->Height());
  LocalizedText texts;
  const auto view = GameUIView::Create(canvas, texts, error);
  if (!view) {
    std::fprintf(stderr, "%s\n", error.c_str());
    return EXIT_FAILURE;
  }
  const auto frame = [&] {
    canvas.Update(1 / 60.0f, {});
    canvas.Draw(window->Screen());
    window->GetGraphics().ReadTexel(window->Screen(), {});  // waits until it is drawn
  };

  view->TextBox().SetVisible(true);
  view->TextBox().SetSpeaker("Marta");
  const std::string line = "The lamp went out, and for a <b>moment</b> the whole coast held its breath. ";
  Measure("line that types, one frame", 300, [&] {
    if (!view->TextBox().IsTyping()) view->TextBox().SetText(line + line);
    frame();
  });
  Measure("line at rest, one frame", 100, frame);
  view->TextBox().SetVisible(false);

  std::string backlog;
  for (int i = 0; i < 5000; ++i) backlog += "Marta: " + line + "\n";
  Measure("backlog of 5,000 lines, opened and drawn", 10, [&] {
    view->Backlog().SetVisible(true);
    view->Backlog().UpdateContent(backlog);
    frame();
  });
  auto& lines = *view->Root().Find<Ui::ListView>("lines");
  float place = 0;
  Measure("backlog that scrolls, one frame", 100, [&] {
    lines.ScrollTo(place += 120);
    frame();
  });
  return EXIT_SUCCESS;
}
