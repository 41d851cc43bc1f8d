// What the story screen costs: the frame that opens a long backlog, scrolling it, and a frame while a line
// types.
#include "Screen.h"
#include "ui/game/GameUIView.h"

namespace {

using namespace Plotvane;
using Bench::Measure;

}  // namespace

int main() {
  Bench::Screen screen;
  LocalizedText texts;
  const auto view = Bench::Need(GameUIView::Create(screen.canvas, texts, screen.error), screen.error);
  const auto frame = [&] { screen.Frame(); };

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
}
