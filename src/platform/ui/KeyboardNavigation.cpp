#include "platform/ui/KeyboardNavigation.h"

#include <algorithm>
#include <cmath>

#include "platform/ui/Canvas.h"

namespace Plotvane::Ui {

namespace {

// Distances are in canvas units.

constexpr float ScrollPerKey = 160;
/// Minimum distance between a selected control and the edge of its scroll view, if possible.
constexpr float ScrollMargin = 30;
/// An arrow key selects the closest control in its direction. Gaps perpendicular to that direction count this
/// many times as much as gaps along it.
constexpr float SidewaysGapWeight = 3;
/// Weight of the perpendicular distance between the centers of two controls. Makes the arrow keys prefer
/// controls in the same row or column.
constexpr float MisalignmentWeight = 0.1f;
/// Subtracted from the distance to the default control, so that it's selected if another control is almost
/// equally close.
constexpr float DefaultControlBonus = 1;

std::optional<Vec2> ArrowDirection(EditKey key) {
  switch (key) {
    case EditKey::Left:
      return Vec2{-1, 0};
    case EditKey::Right:
      return Vec2{1, 0};
    case EditKey::Up:
      return Vec2{0, 1};
    case EditKey::Down:
      return Vec2{0, -1};
    default:
      return {};
  }
}

Rect CanvasArea(const Element& element) {
  return element.TransformToCanvas().Bounds(element.Area());
}

Element* FindClippingAncestor(const Element& element) {
  Element* view = element.Parent();
  while (view && !view->ClipsChildren()) view = view->Parent();
  return view;
}

/// The element's area, clipped by its ancestors.
Rect VisibleCanvasArea(const Element& element) {
  Rect area = CanvasArea(element);
  for (const Element* view = FindClippingAncestor(element); view; view = FindClippingAncestor(*view))
    area = area.Intersect(CanvasArea(*view));
  return area;
}

bool IsWithin(const Element* element, const Element* ancestor) {
  while (element && element != ancestor) element = element->Parent();
  return element != nullptr;
}

/// Returns the cost of moving from one area to another with an arrow key. The control with the lowest cost is
/// selected. Returns nothing if `to` doesn't lie in the direction of the key.
std::optional<float> NavigationCost(const Rect& from, const Rect& to, Vec2 direction) {
  const Vec2 offset = to.Center() - from.Center();
  const bool isHorizontal = direction.x != 0;
  const float forwardDistance = isHorizontal ? offset.x * direction.x : offset.y * direction.y;
  const float sidewaysDistance = std::abs(isHorizontal ? offset.y : offset.x);
  // Two areas touch when the distance between their centers is half the sum of their sizes.
  const float halfWidths = (from.width + to.width) / 2;
  const float halfHeights = (from.height + to.height) / 2;
  const float forwardTouch = isHorizontal ? halfWidths : halfHeights;
  const float forwardGap = forwardDistance - forwardTouch;
  const float sidewaysGap = sidewaysDistance - (isHorizontal ? halfHeights : halfWidths);

  const bool isAhead = forwardDistance >= 1 && forwardGap >= -forwardTouch / 2;
  // Exclude controls that overlap the current one in the direction of the key. For example, a wide button
  // above or below isn't "to the right", even if its center is further to the right.
  const bool isBeside = forwardGap < -1 && sidewaysGap > 0;
  if (!isAhead || isBeside) return {};
  return std::max(0.0f, forwardGap) + SidewaysGapWeight * std::max(0.0f, sidewaysGap) +
         MisalignmentWeight * sidewaysDistance;
}

struct Candidate {
  Element* control;
  Rect area;
};

Element* FindBestCandidate(const std::vector<Candidate>& candidates, const Rect& from, Vec2 direction) {
  Element* best = nullptr;
  float lowestCost = INFINITY;
  for (const auto& [control, area] : candidates) {
    const auto baseCost = NavigationCost(from, area, direction);
    if (!baseCost) continue;
    const float cost = *baseCost - (control->isDefaultControl ? DefaultControlBonus : 0.0f);
    if (cost >= lowestCost) continue;
    best = control;
    lowestCost = cost;
  }
  return best;
}

/// Finds the control that an arrow key selects next. Controls in the same scroll view come first, even if
/// they have to be scrolled into view. Outside of it, only visible controls are candidates.
Element* FindNeighbor(const std::vector<Element*>& controls, const Element& from, Vec2 direction) {
  if (const Element* const view = FindClippingAncestor(from)) {
    std::vector<Candidate> inSameView;
    for (Element* control : controls) {
      if (control != &from && IsWithin(control, view)) inSameView.push_back({control, CanvasArea(*control)});
    }
    if (Element* best = FindBestCandidate(inSameView, CanvasArea(from), direction)) return best;
  }
  std::vector<Candidate> visible;
  for (Element* control : controls) {
    const Rect area = VisibleCanvasArea(*control);
    if (control != &from && area.width > 0 && area.height > 0) visible.push_back({control, area});
  }
  return FindBestCandidate(visible, VisibleCanvasArea(from), direction);
}

/// Scrolls down by this distance, or up if it's negative.
void Scroll(Element& view, float distance) {
  view.OnPointer(
      {.phase = PointerEvent::Phase::Wheel, .position = view.Area().Center(), .movement = {0, distance}});
}

void ScrollIntoView(const Element& element) {
  for (Element* view = FindClippingAncestor(element); view; view = FindClippingAncestor(*view)) {
    const Rect visible = CanvasArea(*view), area = CanvasArea(element);
    const float hiddenBelow = visible.y + ScrollMargin - area.y;
    const float hiddenAbove = area.Top() + ScrollMargin - visible.Top();
    if (hiddenBelow > 0)
      Scroll(*view, hiddenBelow);
    else if (hiddenAbove > 0)
      Scroll(*view, -hiddenAbove);
  }
}

}  // namespace

Element* KeyboardNavigation::SelectedControl() const {
  const auto element = selected.lock();
  return element && element->IsShown() ? element.get() : nullptr;
}

void KeyboardNavigation::Stop() {
  isActive = false;
  previouslySelected.clear();
  Select(nullptr);
}

void KeyboardNavigation::Select(Element* element) {
  if (const auto previous = selected.lock()) previous->isSelected = false;
  selected.reset();
  if (!element) return;
  element->isSelected = true;
  selected = element->weak_from_this();
  element->GetCanvas()->SetFocus(element->AcceptsText() ? element : nullptr);
  ScrollIntoView(*element);
}

KeyboardNavigation::Scope KeyboardNavigation::FindScope() const {
  Scope scope;
  CollectScope(root, scope);
  // Ignore keys until the input delay of an overlay is over: they are probably meant for the previous screen.
  if (scope.overlay && !scope.overlay->IsInputDelayOver()) return {.overlay = scope.overlay};
  std::ranges::reverse(scope.controls);
  return scope;
}

// Collects the controls that the keyboard can reach. Visits the elements from front to back and stops at an
// overlay, which covers everything behind it.
void KeyboardNavigation::CollectScope(Element& element, Scope& scope) const {
  if (!element.IsActive() || !element.IsEnabled()) return;
  const std::size_t controlsBefore = scope.controls.size();
  const auto& children = element.Children();
  for (auto child = children.rbegin(); child != children.rend() && !scope.overlay; ++child) {
    CollectScope(**child, scope);
  }
  if (scope.overlay) return;

  const Rect screen = root.Area();
  const bool fillsScreen = CanvasArea(element).Intersect(screen) == screen;
  if (element.AcceptsPointer() && fillsScreen) scope.overlay = &element;
  if (element.isDefaultControl && element.AcceptsPointer() && !scope.defaultControl) {
    scope.defaultControl = &element;
  }
  if (element.IsControl() && !scope.overlay) scope.controls.push_back(&element);
  // The arrow keys scroll a view that has no controls to select.
  const bool canScroll = element.AcceptsDrag({0, 1}) || element.AcceptsDrag({0, -1});
  const bool hasControls = scope.controls.size() != controlsBefore;
  if (canScroll && !hasControls && !scope.scrollView) scope.scrollView = &element;
}

Element* KeyboardNavigation::FindInitialControl(const Scope& scope) const {
  const auto checked = std::ranges::find_if(scope.controls, &Element::IsCheckedOption);
  if (checked != scope.controls.end()) return *checked;
  // The default control may be the overlay, which can't be selected.
  const bool isSelectable = std::ranges::count(scope.controls, scope.defaultControl) > 0;
  return isSelectable ? scope.defaultControl : nullptr;
}

Element* KeyboardNavigation::FindCurrentControl(const Scope& scope) const {
  const auto current = std::ranges::find(scope.controls, SelectedControl());
  if (current != scope.controls.end()) return *current;
  const Canvas& canvas = *root.GetCanvas();
  const auto focused =
      std::ranges::find_if(scope.controls, [&](const Element* control) { return canvas.HasFocus(*control); });
  return focused != scope.controls.end() ? *focused : nullptr;
}

// Keeps the selection within the frontmost dialog: selects a control when a dialog opens, and the previously
// selected one when a dialog above has closed. Without a dialog, clears the selection if its
// control can't be reached any more.
void KeyboardNavigation::UpdateSelection() {
  if (!isActive) return;
  const Scope scope = FindScope();
  if (FindCurrentControl(scope)) return;
  if (!scope.overlay) {
    previouslySelected.clear();
    return Select(nullptr);
  }
  // A dialog now covers the selected control, or the control's own dialog has closed. Store the control, so
  // that it can be selected again later.
  if (!selected.expired()) previouslySelected.push_back(selected);
  const bool isRestored = RestoreSelection(scope);
  if (isRestored) return;
  Element* initial = FindInitialControl(scope);
  if (!initial && !scope.defaultControl && !scope.controls.empty()) initial = scope.controls.front();
  Select(initial);
}

// Selects the most recently stored control that the keyboard can reach again. Returns false if there is none.
bool KeyboardNavigation::RestoreSelection(const Scope& scope) {
  const auto isInScope = [&](const std::weak_ptr<Element>& element) {
    return std::ranges::count(scope.controls, element.lock().get()) > 0;
  };
  const auto latest = std::find_if(previouslySelected.rbegin(), previouslySelected.rend(), isInScope);
  if (latest == previouslySelected.rend()) return false;
  Select(latest->lock().get());
  // Remove the entry, and the later ones: they belong to overlays that have closed.
  previouslySelected.erase(std::prev(latest.base()), previouslySelected.end());
  return true;
}

// Enter activates a control, the arrow keys and Tab select one. Returns false if the key has no effect.
bool KeyboardNavigation::HandleKey(EditKey key) {
  const auto direction = ArrowDirection(key);
  const bool isTab = key == EditKey::Tab || key == EditKey::BackTab;
  const bool isEnter = key == EditKey::Enter;
  if (!direction && !isTab && !isEnter) return false;

  const Scope scope = FindScope();
  Element* const current = FindCurrentControl(scope);
  if (isEnter) return HandleEnter(scope, current);

  // The Down key scrolls like a drag upwards: the directions are opposite.
  if (direction && scope.scrollView && scope.scrollView->AcceptsDrag(*direction * -1)) {
    Scroll(*scope.scrollView, -direction->y * ScrollPerKey);
    return true;
  }
  if (scope.controls.empty()) return false;
  isActive = true;
  if (!current) {
    SelectFirst(scope, direction);
  } else if (isTab) {
    SelectNextInTabOrder(scope, *current, key == EditKey::BackTab);
  } else if (Element* const neighbor = FindNeighbor(scope.controls, *current, *direction)) {
    Select(neighbor);
  }
  return true;
}

// Activates the selected control or the default control. If there is neither, selects the first control of a
// dialog. Returns false if there was nothing to activate or select.
bool KeyboardNavigation::HandleEnter(const Scope& scope, Element* current) {
  // In a text field or on an option that is already checked, Enter activates the default control, such as
  // "OK".
  const bool isConfirming =
      !current || current->AcceptsText() || (current->IsCheckedOption() && scope.defaultControl);
  Element* const target = isConfirming ? scope.defaultControl : current;
  if (target) {
    Activate(*target);
    return true;
  }
  // Without a default control, the first Enter only selects a control, to show what the next Enter will
  // activate.
  if (!scope.overlay || scope.controls.empty()) return false;
  Select(scope.controls.front());
  return true;
}

void KeyboardNavigation::SelectFirst(const Scope& scope, std::optional<Vec2> direction) {
  Element* const initial = FindInitialControl(scope);
  if (!initial) return Select(scope.controls.front());
  // The initial control already stands out visually, so an arrow key moves on to its neighbor.
  Element* const neighbor = direction ? FindNeighbor(scope.controls, *initial, *direction) : nullptr;
  Select(neighbor ? neighbor : initial);
}

void KeyboardNavigation::SelectNextInTabOrder(const Scope& scope, const Element& current, bool isBackwards) {
  const std::size_t count = scope.controls.size();
  const auto index =
      static_cast<std::size_t>(std::ranges::find(scope.controls, &current) - scope.controls.begin());
  Select(scope.controls[(index + (isBackwards ? count - 1 : 1)) % count]);
}

// Has the same effect as a tap on the middle of the element.
void KeyboardNavigation::Activate(Element& element) {
  if (!element.IsInputDelayOver()) return;
  const auto keepAlive = element.shared_from_this();  // the element's handlers may remove it
  for (const auto phase : {PointerEvent::Phase::Press, PointerEvent::Phase::Release}) {
    element.OnPointer({.phase = phase, .position = element.Area().Center(), .isInside = true});
  }
  root.GetCanvas()->RestartInputDelaysIfParentHidden(element);
  if (element.isSelected && !element.IsShown()) SelectReplacement(element);
}

void KeyboardNavigation::SelectReplacement(const Element& hidden) {
  // Find the button that has replaced the hidden one at the same position, as "Sound off" replaces "Sound
  // on".
  root.GetCanvas()->LayOutNow();
  const Vec2 center = hidden.Area().Center();
  const Scope scope = FindScope();
  const auto replacement = std::ranges::find_if(scope.controls, [&](const Element* control) {
    return control->Parent() == hidden.Parent() && control->Area().Contains(center);
  });
  if (replacement != scope.controls.end()) Select(*replacement);
}

bool KeyboardNavigation::HasOverlay() const {
  return FindScope().overlay != nullptr;
}

// Activates the topmost overlay itself, or its only control, such as the button of a message.
void KeyboardNavigation::ActivateOverlay() {
  const Scope scope = FindScope();
  if (!scope.overlay) return;
  if (scope.overlay->isDefaultControl) {
    Activate(*scope.overlay);
  } else if (scope.controls.size() == 1 && !scope.scrollView) {
    Activate(*scope.controls.front());
  }
}

}  // namespace Plotvane::Ui
