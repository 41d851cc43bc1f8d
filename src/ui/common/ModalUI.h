#pragma once

#include <functional>
#include <memory>
#include <string>
#include <utility>
#include <vector>

#include "platform/ui/Element.h"

namespace Plotvane {

/// One stack of dialogs over a screen. Only the topmost is shown; its layer is active while there is one, and
/// swallows all taps beside it. Several dialogs of the stack may take turns with one view.
class ModalUI {
 public:
  using Action = std::function<void()>;

  /// What a view shows for one dialog.
  struct Dialog {
    /// Name of its element in the layer.
    std::string view;
    /// By the names of text elements; an empty text takes its element away.
    std::vector<std::pair<std::string, std::string>> texts;
    /// By the names of buttons.
    std::vector<std::pair<std::string, Action>> buttons;
    /// Buttons of the view that this dialog does not offer.
    std::vector<std::string> hidden;
    /// What the back key does; nothing when empty.
    Action back;
    /// Any answer closes the dialog first and then runs its action, once. Without this the action decides.
    bool closesItself = true;
  };
  using Entry = std::shared_ptr<const Dialog>;

  /// `host` holds the views. It is hidden until a dialog is pushed.
  explicit ModalUI(Ui::Element& host);
  virtual ~ModalUI() = default;

  Entry Push(Dialog dialog);
  /// Does nothing when the dialog is closed already.
  void CloseModal(const Entry& entry);
  /// Without an answer: no action runs.
  void CloseAll();
  bool HasOpen() const { return !entries.empty(); }

  /// The back key. True when the topmost dialog went away.
  bool TryCloseTopmost();

  /// The back key is an OK too.
  virtual void ShowMessage(const std::string& caption, const std::string& message, Action onOK);

 private:
  void Show(const Entry& entry);
  void Hide(const Entry& entry);
  Action Answer(const Entry& entry, const Action& action);

  Ui::Element& host;
  std::vector<Entry> entries;
};

}  // namespace Plotvane
