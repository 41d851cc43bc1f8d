#include "platform/ui/KeyboardNavigation.h"

#include <algorithm>
#include <cmath>
#include <ranges>

#include "platform/ui/Canvas.h"

namespace Plotvane::Ui {

namespace {

// Distances are in canvas units, not in pixels.

constexpr float ScrollPerKey = 160;
/// Minimum distance between a selected control and the edge of its scroll view, if possible.
constexpr float ScrollMargin = 30;
/// Weight of gaps between controls perpendicular to an arrow key's direction. Gaps along the direction have
/// the weight 1.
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

bool Contains(const std::vector<Element*>& elements, const Element* element) {
  return std::ranges::find(elements, element) != elements.end();
}

/// Returns the first element that fulfills the condition, or null.
template <class Condition>
Element* FindFirst(const std::vector<Element*>& elements, const Condition& condition) {
  const auto found = std::ranges::find_if(elements, condition);
  return found != elements.end() ? *found : nullptr;
}

/// The element's area, clipped by its ancestors.
Rect VisibleCanvasArea(const Element& element) {
  Rect area = element.BoundsOnCanvas();
  for (const Element* view = element.FindClippingAncestor(); view; view = view->FindClippingAncestor())
    area = area.Intersect(view->BoundsOnCanvas());
  return area;
}

bool IsWithin(const Element* element, const Element* ancestor) {
  while (element && element != ancestor) element = element->Parent();
  return element != nullptr;
}

/// Swaps the x and y axes.
Rect Transposed(const Rect& rect) {
  return {rect.y, rect.x, rect.height, rect.width};
}

/// The elements that aren't covered by an overlay.
struct ReachableElements {
  std::vector<Element*> elements;  ///< from front to back
  /// The overlay that blocks input to everything behind it. Null if there is none.
  Element* overlay = nullptr;
};

/// Adds an element and its descendants, except for inactive and disabled ones. Stops after an overlay,
/// because it blocks input to everything behind it.
void CollectReachable(Element& element, const Rect& screen, ReachableElements& reachable) {
  if (!element.IsActive() || !element.IsEnabled()) return;
  const auto& children = element.Children();
  for (auto child = children.rbegin(); child != children.rend(); ++child) {
    CollectReachable(**child, screen, reachable);
    if (reachable.overlay) return;
  }
  reachable.elements.push_back(&element);
  const bool isOverlay = element.AcceptsPointer() && element.BoundsOnCanvas().Intersect(screen) == screen;
  if (isOverlay) reachable.overlay = &element;
}

/// Finds the elements that the keyboard can reach. An overlay that covers the screen blocks everything behind
/// it.
ReachableElements FindReachableElements(Element& root) {
  ReachableElements reachable;
  CollectReachable(root, root.Bounds(), reachable);
  // Until the input delay of an overlay is over, keys are probably meant for the previous screen. They have
  // no effect if they can't reach any elements.
  const bool ignoresKeys = reachable.overlay && !reachable.overlay->IsInputDelayOver();
  if (ignoresKeys) reachable.elements.clear();
  return reachable;
}

/// Returns the controls in the order of the layout.
std::vector<Element*> FindControls(const ReachableElements& reachable) {
  std::vector<Element*> controls;
  // The frontmost element is the last one of the layout.
  for (Element* element : reachable.elements | std::views::reverse) {
    if (element->IsControl() && element != reachable.overlay) controls.push_back(element);
  }
  return controls;
}

/// Returns the frontmost default control, or null if there is none.
Element* FindDefaultControl(const ReachableElements& reachable) {
  // Enter taps the default control, so it must accept taps.
  return FindFirst(reachable.elements, [](const Element* element) {
    return element->isDefaultControl && element->AcceptsPointer();
  });
}

bool CanScrollVertically(const Element& element) {
  return element.AcceptsDrag({0, 1}) || element.AcceptsDrag({0, -1});
}

/// Returns the first view that can scroll and contains none of the controls, or null. The Up and Down keys
/// scroll such a view. In other views, they select a control, and the view scrolls to it.
Element* FindScrollViewWithoutControls(const std::vector<Element*>& elements,
                                       const std::vector<Element*>& controls) {
  for (Element* element : elements) {
    const auto isInElement = [&](const Element* control) { return IsWithin(control, element); };
    if (CanScrollVertically(*element) && std::ranges::none_of(controls, isInElement)) return element;
  }
  return nullptr;
}

/// Returns the cost of moving from one area to another with an arrow key. The control with the lowest cost is
/// selected. Returns nothing if `to` doesn't lie in the direction of the key.
std::optional<float> NavigationCost(const Rect& from, const Rect& to, Vec2 direction) {
  // For vertical directions, swap x and y, so that the code below only has to handle horizontal ones.
  const bool isVertical = direction.y != 0;
  if (isVertical) return NavigationCost(Transposed(from), Transposed(to), {direction.y, 0});

  const Vec2 offset = to.Center() - from.Center();
  const float forwardDistance = offset.x * direction.x;
  const float sidewaysDistance = std::abs(offset.y);
  // Two areas touch when the distance between their centers is half the sum of their sizes. If they overlap,
  // the gap is negative.
  const float touchDistance = (from.width + to.width) / 2;
  const float forwardGap = forwardDistance - touchDistance;
  const float sidewaysGap = sidewaysDistance - (from.height + to.height) / 2;

  // A control ahead may overlap the current one slightly: by up to half of `touchDistance`.
  constexpr float Tolerance = 1;
  const bool isAhead = forwardDistance >= Tolerance && forwardGap >= -touchDistance / 2;
  // Exclude controls that are beside the current one rather than ahead of it. For example, the Right key must
  // not select a wide button above or below, even if its center is further to the right.
  const bool isBeside = forwardGap < -Tolerance && sidewaysGap > 0;
  if (!isAhead || isBeside) return {};
  return std::max(0.0f, forwardGap) + SidewaysGapWeight * std::max(0.0f, sidewaysGap) +
         MisalignmentWeight * sidewaysDistance;
}

/// A control that an arrow key could select.
struct Candidate {
  Element* control;
  Rect area;
};

/// Returns the closest candidate in the direction of an arrow key, or null if there is none.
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

/// Finds the control that an arrow key selects next. Prefers controls in the same scroll view, even if they
/// have to be scrolled into view. Outside of the scroll view, only visible controls are candidates.
Element* FindNeighbor(const std::vector<Element*>& controls, const Element& from, Vec2 direction) {
  if (const Element* const view = from.FindClippingAncestor()) {
    std::vector<Candidate> inSameView;
    for (Element* control : controls) {
      if (control != &from && IsWithin(control, view))
        inSameView.push_back({control, control->BoundsOnCanvas()});
    }
    if (Element* best = FindBestCandidate(inSameView, from.BoundsOnCanvas(), direction)) return best;
  }
  std::vector<Candidate> visible;
  for (Element* control : controls) {
    const Rect area = VisibleCanvasArea(*control);
    if (control != &from && !area.IsEmpty()) visible.push_back({control, area});
  }
  return FindBestCandidate(visible, VisibleCanvasArea(from), direction);
}

/// Scrolls down by this distance, or up if it's negative.
void Scroll(Element& view, float distance) {
  view.OnPointer(
      {.phase = PointerEvent::Phase::Wheel, .position = view.Bounds().Center(), .movement = {0, distance}});
}

/// Scrolls with an arrow key. Returns false if the view can't scroll further in this direction.
bool ScrollByKey(Element& view, Vec2 direction) {
  const Vec2 contentMovement = direction * -1;  // the Down key moves the content up
  if (!view.AcceptsDrag(contentMovement)) return false;
  Scroll(view, contentMovement.y * ScrollPerKey);
  return true;
}

/// Scrolls all views that contain the element, so that the element becomes visible.
void ScrollIntoView(const Element& element) {
  for (Element* view = element.FindClippingAncestor(); view; view = view->FindClippingAncestor()) {
    const Rect visible = view->BoundsOnCanvas(), area = element.BoundsOnCanvas();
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
  selectionsBelowOverlays.clear();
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

// Finds the controls and views that the keyboard can reach.
KeyboardNavigation::Scope KeyboardNavigation::FindCurrentScope() const {
  const ReachableElements reachable = FindReachableElements(root);
  Scope scope;
  scope.overlay = reachable.overlay;
  scope.controls = FindControls(reachable);
  scope.defaultControl = FindDefaultControl(reachable);
  scope.scrollViewWithoutControls = FindScrollViewWithoutControls(reachable.elements, scope.controls);
  return scope;
}

Element* KeyboardNavigation::FindInitialControl(const Scope& scope) const {
  Element* const checked = FindFirst(scope.controls, &Element::IsCheckedRadioButton);
  if (checked) return checked;
  const bool isDefaultSelectable = Contains(scope.controls, scope.defaultControl);
  return isDefaultSelectable ? scope.defaultControl : nullptr;
}

Element* KeyboardNavigation::FindCurrentControl(const Scope& scope) const {
  Element* const selectedControl = SelectedControl();
  if (Contains(scope.controls, selectedControl)) return selectedControl;
  const Canvas& canvas = *root.GetCanvas();
  return FindFirst(scope.controls, [&](const Element* control) { return canvas.HasFocus(*control); });
}

void KeyboardNavigation::UpdateSelection() {
  if (!isActive) return;
  const Scope scope = FindCurrentScope();
  const bool isSelectionReachable = FindCurrentControl(scope) != nullptr;
  if (isSelectionReachable) return;
  if (scope.overlay) return SelectControlInOverlay(scope);
  // No overlay covers the story any more. Select nothing, so that Enter continues the story.
  selectionsBelowOverlays.clear();
  Select(nullptr);
}

// Selects a control of the topmost overlay, if possible one that was selected before.
void KeyboardNavigation::SelectControlInOverlay(const Scope& overlayScope) {
  // The keyboard can't reach the selected control any more. Store it, so that it can be selected again later.
  if (!selected.expired()) selectionsBelowOverlays.push_back(selected);
  const bool isRestored = RestoreSelection(overlayScope);
  if (!isRestored) Select(FindControlToSelectInOverlay(overlayScope));
}

// Returns the control to select in an overlay: the checked radio button of a group, the default control
// (such as "OK") or the first control. Returns null to select nothing.
Element* KeyboardNavigation::FindControlToSelectInOverlay(const Scope& overlayScope) const {
  if (Element* const initial = FindInitialControl(overlayScope)) return initial;
  // A default control that can't be selected is an area that reacts to taps. Enter activates it, but only
  // while no control is selected.
  const bool hasDefaultTapArea = overlayScope.defaultControl != nullptr;
  if (hasDefaultTapArea || overlayScope.controls.empty()) return nullptr;
  return overlayScope.controls.front();
}

// Restores the previous selection, for example after a dialog has closed: selects the most recently selected
// control that the keyboard can reach. Returns false if there is none.
bool KeyboardNavigation::RestoreSelection(const Scope& scope) {
  // Begin with the control that was selected last.
  for (std::size_t i = selectionsBelowOverlays.size(); i-- > 0;) {
    Element* const control = selectionsBelowOverlays[i].lock().get();
    if (!Contains(scope.controls, control)) continue;
    Select(control);
    // Remove this entry and the later ones, which belong to overlays that have closed.
    selectionsBelowOverlays.resize(i);
    return true;
  }
  return false;
}

bool KeyboardNavigation::HandleKey(EditKey key) {
  if (key == EditKey::Enter) return HandleEnterKey();
  if (key == EditKey::Tab) return HandleTabKey(/*isBackwards=*/false);
  if (key == EditKey::BackTab) return HandleTabKey(/*isBackwards=*/true);
  const auto direction = ArrowDirection(key);
  return direction && HandleArrowKey(*direction);
}

// Selects the next or previous control. Returns false if the screen has no controls.
bool KeyboardNavigation::HandleTabKey(bool isBackwards) {
  const Scope scope = FindCurrentScope();
  if (scope.controls.empty()) return false;
  isActive = true;
  if (Element* const current = FindCurrentControl(scope)) {
    CycleSelection(scope, *current, isBackwards);
  } else {
    Element* const initial = FindInitialControl(scope);
    Select(initial ? initial : scope.controls.front());
  }
  return true;
}

// Scrolls a view without controls, such as a long text, or else selects the nearest control in this
// direction. Returns false if nothing can scroll and there are no controls.
bool KeyboardNavigation::HandleArrowKey(Vec2 direction) {
  const Scope scope = FindCurrentScope();
  Element* const view = scope.scrollViewWithoutControls;
  const bool hasScrolled = view && ScrollByKey(*view, direction);
  if (hasScrolled) return true;
  if (scope.controls.empty()) return false;

  isActive = true;
  MoveSelection(scope, direction);
  return true;
}

// Selects the nearest control in the direction of an arrow key, if any. `scope` must contain at least one
// control.
void KeyboardNavigation::MoveSelection(const Scope& scope, Vec2 direction) {
  Element* const current = FindCurrentControl(scope);
  if (!current) return SelectFirstControlInDirection(scope, direction);
  Element* const neighbor = FindNeighbor(scope.controls, *current, direction);
  if (neighbor) Select(neighbor);
}

// Handles an arrow key while no control is selected.
void KeyboardNavigation::SelectFirstControlInDirection(const Scope& scope, Vec2 direction) {
  Element* const initial = FindInitialControl(scope);
  if (!initial) return Select(scope.controls.front());
  // The initial control, such as an "OK" button, is already highlighted. Move on from there, as if it were
  // selected.
  Element* const neighbor = FindNeighbor(scope.controls, *initial, direction);
  Select(neighbor ? neighbor : initial);
}

// Activates the current control or the default control. In an overlay that has neither, selects the first
// control. Returns false if there is nothing to activate or select.
bool KeyboardNavigation::HandleEnterKey() {
  const Scope scope = FindCurrentScope();
  Element* const target = FindEnterKeyTarget(scope, FindCurrentControl(scope));
  if (target) {
    Activate(*target);
    return true;
  }
  // Select the first control, to show what the next Enter will activate. Without an overlay, select nothing:
  // Enter continues the story instead.
  const bool canSelectControl = scope.overlay && !scope.controls.empty();
  if (canSelectControl) Select(scope.controls.front());
  return canSelectControl;
}

// Returns the control that Enter activates, or null if there is none.
Element* KeyboardNavigation::FindEnterKeyTarget(const Scope& scope, Element* current) {
  if (!current) return scope.defaultControl;
  // In a text field, Enter activates the default control, such as "OK".
  if (current->AcceptsText()) return scope.defaultControl;
  // Activating a checked radio button would have no effect. Activate the default control instead.
  if (current->IsCheckedRadioButton() && scope.defaultControl) return scope.defaultControl;
  return current;
}

void KeyboardNavigation::CycleSelection(const Scope& scope, const Element& current, bool isBackwards) {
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
    element.OnPointer({.phase = phase, .position = element.Bounds().Center(), .isInside = true});
  }
  root.GetCanvas()->IgnoreInputBrieflyIfTapClosedDialog(element);
  if (element.isSelected && !element.IsShown()) SelectReplacementFor(element);
}

// Selects the button that has replaced a hidden one at the same position, as "Sound off" replaces "Sound on".
void KeyboardNavigation::SelectReplacementFor(const Element& hiddenControl) {
  root.GetCanvas()->LayOutNow();
  const Vec2 center = hiddenControl.Bounds().Center();
  const Scope scope = FindCurrentScope();
  Element* const replacement = FindFirst(scope.controls, [&](const Element* control) {
    return control->Parent() == hiddenControl.Parent() && control->Bounds().Contains(center);
  });
  if (replacement) Select(replacement);
}

bool KeyboardNavigation::HandleContinueKey() {
  const Scope scope = FindCurrentScope();
  if (!scope.overlay) {
    // Clear the selection. Otherwise, the next Enter would activate the selected control instead of
    // continuing the story.
    Select(nullptr);
    return false;
  }
  if (Element* const target = FindContinueKeyTarget(scope)) Activate(*target);
  return true;
}

// Returns the element that Space activates while an overlay is open, or null if there is none.
Element* KeyboardNavigation::FindContinueKeyTarget(const Scope& scope) {
  if (scope.overlay->isDefaultControl) return scope.overlay;
  const bool hasSingleControl = scope.controls.size() == 1;  // such as the "OK" button of a message
  const bool canScroll = scope.scrollViewWithoutControls != nullptr;
  return hasSingleControl && !canScroll ? scope.controls.front() : nullptr;
}

}  // namespace Plotvane::Ui
