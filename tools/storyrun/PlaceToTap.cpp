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
  Ui::Element* button = nullptr;
  for (const char* layer : {"dialogs", "questions"}) {
    auto* asking = stage.view->Root().Find(layer);
    // A question's "no" stands before its "yes".
    if (asking && !button)
      button = FirstButton(*asking, [](auto& element) { return element.name != "cancel"; });
  }
  return button;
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
