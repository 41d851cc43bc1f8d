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
  /// Call after a layout change. During keyboard navigation, selects a control of the topmost overlay if none
  /// is selected or if the keyboard can't reach the selected one. Without an overlay, clears the selection
  /// instead.
  void UpdateSelection();

  /// Call if Space or Enter was pressed to continue the story. Returns true if an overlay, such as a dialog,
  /// covers the story: then the key is meant for the overlay and may activate its only control. Otherwise,
  /// the caller must continue the story.
  bool HandleContinueKey();

 private:
  /// The active and enabled elements that the keyboard can reach: the topmost overlay with its contents, and
  /// everything in front of it. Without an overlay, it can reach all of them.
  struct Scope {
    std::vector<Element*> controls;  ///< in the order of the layout
    /// Activated by Enter if no control is selected. Can't be selected itself if it isn't a control but an
    /// area that reacts to taps, such as the overlay.
    Element* defaultControl = nullptr;
    /// A view that only shows a long text, for example. The Up and Down keys scroll it.
    Element* scrollViewWithoutControls = nullptr;
    Element* overlay = nullptr;  ///< fills the screen and blocks input to everything behind it
  };

  Scope FindCurrentScope() const;
  /// Returns the control at which navigation starts: the checked radio button of a group or the default
  /// control. Returns null if there's neither.
  Element* FindInitialControl(const Scope& scope) const;
  /// Returns the selected control or the text field with the focus, or null if there's neither.
  Element* FindSelectedOrFocusedControl(const Scope& scope) const;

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
