#include "FindNextTap.h"

#include <algorithm>
#include <vector>

#include "platform/ui/Button.h"

using namespace Plotvane;

namespace {

void AddButtons(Ui::Element& element, std::vector<Ui::Element*>& found) {
  if (!element.IsShown()) return;
  if (element.Is<Ui::Button>()) return found.push_back(&element);
  for (const auto& child : element.Children()) AddButtons(*child, found);
}

std::vector<Ui::Element*> FindAnswers(Stage& stage) {
  Ui::Element& screen = stage.view->Root();
  std::vector<Ui::Element*> answers;
  AddButtons(*screen.Find("dialogs"), answers);
  // A question's "no" stands before its "yes".
  std::ranges::stable_partition(answers, [](auto* answer) { return answer->name != "cancel"; });
  if (!answers.empty()) return answers;
  AddButtons(*screen.Find("questions"), answers);
  // A tap on a paid answer has opened its price, and only a tap on that takes it.
  const auto price = std::ranges::find(answers, "pay", &Ui::Element::name);
  return price == answers.end() ? answers : std::vector{*price};
}

std::vector<Vec2> FindThings(const Stage& stage) {
  const int width = stage.window.Width(), height = stage.window.Height();
  std::vector<Vec2> places;
  for (const auto& thing : stage.scene->Clickables(width, height)) {
    if (const auto place = stage.scene->FindTapPosition(thing.bounds, width, height))
      places.push_back(*place);
  }
  return places;
}

}  // namespace

std::optional<Vec2> FindNextTap(Stage& stage, const OptionSelector& choose) {
  const Window& window = stage.window;
  if (const auto answers = FindAnswers(stage); !answers.empty()) {
    if (!answers.front()->IsInputDelayOver()) return {};
    const Ui::Element* answer = answers[choose(answers.size())];
    stage.canvas.LayOutNow();
    return answer->ToCanvas().Apply(answer->Area().Center()) * stage.canvas.PixelsPerUnit();
  }
  if (!stage.player.content->IsWaitingForTap()) {
    if (!stage.view->Clickables().IsInputDelayOver()) return {};
    if (const auto things = FindThings(stage); !things.empty()) return things[choose(things.size())];
  }
  Vec2 open{static_cast<float>(window.Width()) / 2, static_cast<float>(window.Height()) - 1};
  while (open.y > 0 && stage.canvas.IsOverElement(open)) open.y -= 10;
  return open;
}
