#pragma once

#include <functional>
#include <memory>
#include <string>
#include <utility>
#include <vector>

#include "platform/tasks/Scheduler.h"
#include "platform/ui/Element.h"

namespace Plotvane {

/// One stack of dialogs over a screen. Only the topmost is shown; its layer is active while there is one, and
/// swallows all taps beside it. Several dialogs of the stack may take turns with one view.
class ModalUI {
 public:
  /// What a view shows for one dialog.
  struct Dialog {
    /// Name of its element in the layer.
    std::string view;
    /// By the names of text elements; an empty text takes its element away.
    std::vector<std::pair<std::string, std::string>> texts;
    /// The names of the buttons, which are the possible answers.
    std::vector<std::string> buttons;
    /// Buttons of the view that are hidden for this dialog.
    std::vector<std::string> hiddenButtons;
    /// The button that the back key activates. If empty, the key does nothing.
    std::string backButton;
    /// Called each time before the dialog is shown, to set up the rest of the view.
    std::function<void(Ui::Element& view)> prepareView;
    /// Called when the player activates a button, while the view still shows the dialog and its input.
    std::function<void(Ui::Element& view)> onButtonPressed;
    /// If false, the dialog stays open after a button was activated.
    bool closesOnAnswer = true;
  };
  /// Hears the name of the button, after the dialog was closed; an empty one when it was closed unanswered.
  using OnAnswer = std::function<void(const std::string& button)>;
  struct Open {
    Dialog dialog;
    OnAnswer onAnswer;
  };
  using Entry = std::shared_ptr<const Open>;

  // Dialogs that every layer has.
  static Dialog Message(std::string caption, std::string message);
  /// The answer "confirm" is a yes; the back key says no.
  static Dialog Confirm(std::string caption, std::string message);

  /// `host` holds the views. It is hidden until a dialog is pushed.
  explicit ModalUI(Ui::Element& host);

  Entry Push(Dialog dialog, OnAnswer onAnswer);
  /// Shows the dialog at once; the task ends with the answer, as `OnAnswer` hears it.
  Task<std::string> Ask(Scheduler& scheduler, Dialog dialog);

  /// Does nothing when the dialog is closed already.
  void CloseModal(const Entry& entry) { Close(entry, ""); }
  void CloseAll();
  bool HasOpen() const { return !entries.empty(); }

  /// The back key. True when the topmost dialog went away.
  bool TryCloseTopmost();

 private:
  void Show(const Entry& entry);
  void Hide(const Entry& entry);
  void Press(const Entry& entry, const std::string& button);
  void Close(const Entry& entry, const std::string& answer);
  bool IsOpen(const Entry& entry) const;

  Ui::Element& host;
  std::vector<Entry> entries;
};

}  // namespace Plotvane
