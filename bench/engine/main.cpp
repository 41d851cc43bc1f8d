// What the reader waits for when a state changes, and what every frame costs.
#include "Bench.h"
#include "NullUiHost.h"
#include "modules/Content.h"
#include "modules/Experimental.h"
#include "modules/General.h"
#include "story/commands/General.h"

using namespace Plotvane;
using Bench::Measure;

namespace {

CommandList Lines(int count) {
  CommandList commands;
  for (int i = 0; i < count; ++i) {
    auto line = std::make_shared<Commands::Content>();
    line->speaker = "Mira";
    line->text = "A line of the story that is about as long as most of them are.";
    line->startTime = static_cast<float>(i);
    commands.push_back(line);
  }
  return commands;
}

}  // namespace

int main() {
  Engine engine;
  NullUiHost screen;
  auto content = std::make_shared<Content>(engine);
  content->SetUiHost(&screen);
  engine.RegisterModule(std::make_shared<General>(engine));
  engine.RegisterModule(std::make_shared<Experimental>());
  engine.RegisterModule(content, false, -100);
  Chapter::CommandState state{.commands = Lines(1000)};
  std::string last = state.commands.back()->id;
  engine.SetChapter(std::make_shared<Chapter>(Chapter{.states = {state}}));
  Measure("prepare a state of 1,000 lines", 100, [&] { engine.Load({}); });
  Measure("resume at its last line", 100, [&] { engine.Load(last); });

  CommandTimeline timeline;
  double sum = 0;
  for (int i = 0; i < 10000; ++i) {
    float start = static_cast<float>(i) * 0.01f;
    timeline.AddEvent("", start, [&](float late) { sum += late; });
    timeline.AddLerp("", start, 1, Easing::CubicInOut, [&](float progress) { sum += progress; });
  }
  Measure("a frame of a timeline of 10,000 events and moves", 3000, [&] { timeline.Tick(1 / 30.0f); });
  return sum > 0 ? 0 : 1;
}
