#pragma once

#include <memory>
#include <optional>
#include <vector>

#include "platform/ui/Element.h"

namespace Plotvane::Ui {

/// Operates the UI with the keyboard: the arrow keys and Tab move a selection among the controls, and Enter
/// activates the selected control, or the default control if none is selected. Nothing is selected until one
/// of these keys is pressed.
class KeyboardNavigation {
 public:
  explicit KeyboardNavigation(Element& root) : root(root) {}

  /// Returns false if the screen has nothing that the key can activate, select or scroll.
  bool HandleKey(EditKey key);
  /// Returns null if no control is selected, or if the selected one is hidden.
  Element* SelectedControl() const;
  /// Ends keyboard navigation. Call this when the player uses the mouse or touches the screen.
  void Stop();
  /// Call after a layout change. For example, if a dialog has opened during keyboard navigation, selects one
  /// of its controls.
  void UpdateSelection();

  /// Call if no element has handled Space or Enter. If an overlay such as a dialog is open, the overlay
  /// consumes the key. Otherwise, returns false, and the caller must continue the story.
  bool HandleContinueKey();

 private:
  /// The active and enabled elements that the keyboard can reach. An overlay that covers the screen blocks
  /// everything behind it.
  struct Scope {
    std::vector<Element*> controls;  ///< in the order of the layout
    /// Enter activates this element if no control is selected. It can also be an area that reacts to taps,
    /// such as the overlay.
    Element* defaultControl = nullptr;
    /// The view that the Up and Down keys scroll, for example one that only shows a long text.
    Element* scrollViewWithoutControls = nullptr;
    Element* overlay = nullptr;  ///< fills the screen and blocks input to everything behind it
  };

  Scope FindCurrentScope() const;
  /// Returns the control at which navigation starts: the checked radio button of a group or the default
  /// control. Returns null if there's neither.
  Element* FindInitialControl(const Scope& scope) const;
  /// Returns the selected control or, if none is selected, the focused text field. Returns null if there's
  /// neither.
  Element* FindCurrentControl(const Scope& scope) const;

  bool HandleEnterKey();
  bool HandleTabKey(bool isBackwards);
  bool HandleArrowKey(Vec2 direction);
  void MoveSelection(const Scope& scope, Vec2 direction);
  void SelectFirstControlInDirection(const Scope& scope, Vec2 direction);
  static Element* FindEnterKeyTarget(const Scope& scope, Element* current);
  static Element* FindContinueKeyTarget(const Scope& scope);
  void CycleSelection(const Scope& scope, const Element& current, bool isBackwards);
  void SelectControlInOverlay(const Scope& overlayScope);
  Element* FindControlToSelectInOverlay(const Scope& overlayScope) const;
  bool RestoreSelection(const Scope& scope);
  void SelectReplacementFor(const Element& hiddenControl);
  void Select(Element* element);
  void Activate(Element& element);

  Element& root;
  std::weak_ptr<Element> selected;
  bool isActive = false;  ///< true from the first navigation key until `Stop`
  /// Stack of the controls that were selected when an overlay covered them. They can be selected again when
  /// that overlay closes.
  std::vector<std::weak_ptr<Element>> selectionsBelowOverlays;
};

}  // namespace Plotvane::Ui
