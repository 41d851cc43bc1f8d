#include "FindNextTap.h"

#include <algorithm>
#include <vector>

#include "platform/ui/Button.h"

using namespace Plotvane;

namespace {

void AddVisibleButtons(Ui::Element& element, std::vector<Ui::Element*>& buttons) {
  if (!element.IsShown()) return;
  if (dynamic_cast<const Ui::Button*>(&element)) {
    buttons.push_back(&element);
    return;
  }
  for (const auto& child : element.Children()) AddVisibleButtons(*child, buttons);
}

std::vector<Ui::Element*> FindDialogButtons(Stage& stage) {
  std::vector<Ui::Element*> buttons;
  AddVisibleButtons(*stage.view->Root().Find("dialogs"), buttons);
  // Move "cancel" to the end, so that the first option accepts the dialog.
  std::ranges::stable_partition(buttons, [](const auto* button) { return button->name != "cancel"; });
  return buttons;
}

std::vector<Ui::Element*> FindChoiceButtons(Stage& stage) {
  std::vector<Ui::Element*> buttons;
  AddVisibleButtons(*stage.view->Root().Find("questions"), buttons);
  // The first tap on a premium option only shows its price. The button with the price then buys the option.
  const auto payButton = std::ranges::find(buttons, "pay", &Ui::Element::name);
  return payButton == buttons.end() ? buttons : std::vector{*payButton};
}

Vec2 CenterPixel(const Ui::Element& element, Ui::Canvas& canvas) {
  canvas.LayOutNow();
  return element.TransformToCanvas().Apply(element.Bounds().Center()) * canvas.PixelsPerUnit();
}

/// Returns a pixel for each clickable object that isn't completely covered by others.
std::vector<Vec2> FindClickableObjects(const Stage& stage) {
  const int width = stage.window.Width(), height = stage.window.Height();
  std::vector<Vec2> positions;
  for (const auto& object : stage.scene->Clickables(width, height)) {
    if (const auto position = stage.scene->FindClickablePixel(object.bounds, width, height))
      positions.push_back(*position);
  }
  return positions;
}

/// Returns a pixel outside all UI elements, searching from the top center of the screen downwards.
Vec2 FindFreeSpot(Stage& stage) {
  constexpr float searchStep = 10;
  Vec2 position{static_cast<float>(stage.window.Width()) / 2, static_cast<float>(stage.window.Height()) - 1};
  while (position.y > 0 && stage.canvas.IsOverElement(position)) position.y -= searchStep;
  return position;
}

}  // namespace

std::optional<Vec2> FindNextTap(Stage& stage, const OptionSelector& choose) {
  std::vector<Ui::Element*> buttons = FindDialogButtons(stage);
  if (buttons.empty()) buttons = FindChoiceButtons(stage);
  if (!buttons.empty()) {
    if (!buttons.front()->IsInputDelayOver()) return {};
    return CenterPixel(*buttons[choose(buttons.size())], stage.canvas);
  }
  if (!stage.storyPlayer.content->IsWaitingForTap()) {
    if (!stage.view->Clickables().IsInputDelayOver()) return {};
    const std::vector<Vec2> objects = FindClickableObjects(stage);
    if (!objects.empty()) return objects[choose(objects.size())];
  }
  return FindFreeSpot(stage);
}
