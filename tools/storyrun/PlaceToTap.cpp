#include "PlaceToTap.h"

#include "platform/ui/Button.h"

using namespace Plotvane;

namespace {

template <class Test>
Ui::Element* FirstButton(Ui::Element& element, const Test& test) {
  if (!element.IsShown()) return nullptr;
  if (element.Is<Ui::Button>() && test(element)) return &element;
  for (const auto& child : element.Children()) {
    if (Ui::Element* button = FirstButton(*child, test)) return button;
  }
  return nullptr;
}

Ui::Element* FirstAnswer(Stage& stage) {
  Ui::Element& screen = stage.view->Root();
  // A question's "no" stands before its "yes".
  const auto isAnswer = [](auto& element) { return element.name != "cancel"; };
  if (Ui::Element* button = FirstButton(*screen.Find("dialogs"), isAnswer)) return button;
  // A tap on a paid answer has opened its price, and only a tap on that takes it.
  Ui::Element& questions = *screen.Find("questions");
  Ui::Element* const price = FirstButton(questions, [](auto& element) { return element.name == "pay"; });
  return price ? price : FirstButton(questions, isAnswer);
}

}  // namespace

std::optional<Vec2> PlaceToTap(Stage& stage) {
  const Window& window = stage.window;
  if (const Ui::Element* answer = FirstAnswer(stage)) {
    if (!answer->IsSettled()) return {};
    stage.canvas.LayOutNow();
    return answer->ToCanvas().Apply(answer->Area().Center()) * stage.canvas.PixelsPerUnit();
  }
  if (!stage.player.content->IsWaiting()) {
    if (!stage.view->Things().AreSettled()) return {};
    if (const auto place = stage.scene->FirstClickable(window.Width(), window.Height())) return place;
  }
  Vec2 open{static_cast<float>(window.Width()) / 2, static_cast<float>(window.Height()) - 1};
  while (open.y > 0 && stage.canvas.IsOverElement(open)) open.y -= 10;
  return open;
}
