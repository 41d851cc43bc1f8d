#pragma once

#include <functional>
#include <memory>
#include <string>
#include <utility>
#include <vector>

#include "platform/tasks/Scheduler.h"
#include "platform/ui/Element.h"

namespace Plotvane {

/// A stack of modal dialogs over a screen. Only the topmost dialog is shown; the others reappear when it
/// closes. While a dialog is open, taps don't reach the screen below.
///
/// The layout has a view for each kind of dialog: an element that is filled with the dialog's content.
/// Several dialogs on the stack can use the same view.
class ModalUI {
 public:
  /// The content and behavior of a dialog.
  struct Dialog {
    /// Name of the view that shows the dialog.
    std::string view;
    /// Names of text elements, and the texts that they show. Elements with an empty text are hidden.
    std::vector<std::pair<std::string, std::string>> texts;
    /// Names of the buttons that the player can choose from.
    std::vector<std::string> buttons;
    /// Buttons of the view that are hidden for this dialog.
    std::vector<std::string> hiddenButtons;
    /// The button that the back key activates. If empty, the key does nothing.
    std::string backButton;
    /// Called whenever the dialog is about to be shown, to set up everything except its texts and buttons.
    std::function<void(Ui::Element& view)> prepareView;
    /// Called whenever the dialog has been hidden, to release what `prepareView` has stored in the view.
    std::function<void(Ui::Element& view)> onHidden;
    /// Called when the player activates a button, before the dialog closes. The view still contains the text
    /// that the player has entered.
    std::function<void(Ui::Element& view)> onButtonPressed;
    /// If false, the dialog stays open after a button has been activated.
    bool closesOnAnswer = true;
  };
  /// Called with the name of the button that the player has activated, or with an empty string if the
  /// application has closed the dialog.
  using OnAnswer = std::function<void(const std::string& button)>;
  /// A dialog on the stack, with the callback for its answer.
  struct StackedDialog {
    Dialog dialog;
    OnAnswer onAnswer;
  };
  using StackedDialogPtr = std::shared_ptr<const StackedDialog>;

  // Functions that create standard dialogs. Every layout with dialogs contains their views.

  /// Creates a dialog with the button "ok". The back key activates it, too.
  static Dialog MakeMessage(std::string caption, std::string message);
  /// Creates a dialog with the buttons "confirm" and "cancel". The back key activates "cancel".
  static Dialog MakeConfirmation(std::string caption, std::string message);

  /// `host` is the parent of the views. It is hidden until a dialog is pushed.
  explicit ModalUI(Ui::Element& host);

  /// Sets the opacity of the dark layer behind the dialogs.
  void SetBackdropOpacity(float opacity) { host.background.fill.a = opacity; }

  /// Shows a dialog on top of the others. The result identifies the dialog for `CloseModal`.
  StackedDialogPtr Push(Dialog dialog, OnAnswer onAnswer);
  /// Like `Push`, but returns a task that waits for the player's answer. Its result is the name of the
  /// button, as in `OnAnswer`.
  Task<std::string> ShowAndWaitForAnswer(Scheduler& scheduler, Dialog dialog);

  /// Does nothing if the dialog has already been closed.
  void CloseModal(const StackedDialogPtr& stackedDialog) { Close(stackedDialog, ""); }
  void CloseAll();
  bool HasOpen() const { return !dialogStack.empty(); }

  /// Handles the back key. Returns whether the topmost dialog has closed.
  bool TryCloseTopmost();

 private:
  void ShowDialog(const StackedDialogPtr& stackedDialog);
  void HideDialog(const StackedDialogPtr& stackedDialog);
  void HandleButtonPress(const StackedDialogPtr& stackedDialog, const std::string& button);
  void Close(const StackedDialogPtr& stackedDialog, const std::string& answer);
  bool IsOpen(const StackedDialogPtr& stackedDialog) const;

  Ui::Element& host;
  /// The last dialog is the topmost.
  std::vector<StackedDialogPtr> dialogStack;
};

}  // namespace Plotvane
