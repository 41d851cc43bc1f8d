// What the reader waits for when a state changes, and what every frame costs, as a table.

#include <algorithm>
#include <chrono>
#include <cstdio>
#include <functional>
#include <vector>

#include "modules/Content.h"
#include "modules/Experimental.h"
#include "modules/General.h"
#include "story/commands/General.h"

using namespace Plotvane;

namespace {

/// A story screen that shows nothing.
struct NoScreen : Content::IUiHost {
  void SetTextBoxVisible(bool) override {}
  void SetText(const std::string&, const std::string&) override {}
  void SetBackgroundAlpha(float) override {}
  void CompleteTyping() override {}
  bool IsTypingDone() override { return true; }
  void SetAutoIcon(bool) override {}
  void SetReadyIcon(bool) override {}
  void ClearQuestions() override {}
  void AddQuestion(const std::string&, const std::string&, Action) override {}
  void CloseDialogs() override {}
  void ShowMessage(const std::string&, const std::string&, Action) override {}
  void ShowYesNoModal(const std::string&, const std::string&, Action, Action) override {}
};

void Measure(const char* what, int runs, const std::function<void()>& action) {
  std::vector<double> times;
  for (int i = 0; i < runs; ++i) {
    auto start = std::chrono::steady_clock::now();
    action();
    times.push_back(
        std::chrono::duration<double, std::milli>(std::chrono::steady_clock::now() - start).count());
  }
  std::ranges::sort(times);
  std::printf("%-52s %10.4f %10.4f\n", what, times[times.size() / 2], times.back());
}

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
  std::printf("%-52s %10s %10s\n", "milliseconds", "median", "worst");

  Engine engine;
  NoScreen screen;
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
