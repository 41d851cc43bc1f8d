#include "ui/common/ModalUI.h"

#include <algorithm>
#include <ranges>

#include "base/Log.h"
#include "platform/ui/Button.h"
#include "platform/ui/Text.h"

namespace Plotvane {
namespace {

/// Sets the texts of the elements with the given names. Hides elements whose text is empty.
void SetTexts(Ui::Element& view, const std::vector<std::pair<std::string, std::string>>& textsByElement) {
  for (const auto& [name, text] : textsByElement) {
    if (auto* element = view.Find<Ui::Text>(name)) {
      element->SetText(text);
      element->SetActive(!text.empty());
    }
  }
}

}  // namespace

ModalUI::Dialog ModalUI::MakeMessage(std::string caption, std::string message) {
  return {.view = "ModalMessage",
          .texts = {{"caption", std::move(caption)}, {"message", std::move(message)}},
          .buttons = {"ok"},
          .backButton = "ok"};
}

ModalUI::Dialog ModalUI::MakeConfirmation(std::string caption, std::string message) {
  return {.view = "ModalConfirm",
          .texts = {{"caption", std::move(caption)}, {"message", std::move(message)}},
          .buttons = {"confirm", "cancel"},
          .backButton = "cancel"};
}

ModalUI::ModalUI(Ui::Element& host) : host(host) {
  for (const auto& view : host.Children()) view->SetActive(false);
  host.SetActive(false);
}

ModalUI::StackedDialogPtr ModalUI::Push(Dialog dialog, OnAnswer onAnswer) {
  const auto stackedDialog =
      std::make_shared<const StackedDialog>(StackedDialog{std::move(dialog), std::move(onAnswer)});
  if (!dialogStack.empty()) HideDialog(dialogStack.back());
  dialogStack.push_back(stackedDialog);
  host.SetActive(true);
  ShowDialog(stackedDialog);
  return stackedDialog;
}

Task<std::string> ModalUI::ShowAndWaitForAnswer(Scheduler& scheduler, Dialog dialog) {
  const Promise<std::string> answer;
  Push(std::move(dialog), [answer](const std::string& button) { answer.Set(button); });
  return answer.Wait(scheduler);
}

bool ModalUI::IsOpen(const StackedDialogPtr& stackedDialog) const {
  return std::ranges::find(dialogStack, stackedDialog) != dialogStack.end();
}

// Closes a dialog, shows the one below it if there is one, and then reports the player's answer.
void ModalUI::Close(const StackedDialogPtr& stackedDialog, const std::string& answer) {
  if (!IsOpen(stackedDialog)) return;
  // Copy the pointer: `stackedDialog` may refer to an element of `dialogStack` that is erased below.
  const StackedDialogPtr closed = stackedDialog;
  const bool wasTopmost = dialogStack.back() == closed;
  std::erase(dialogStack, closed);
  if (wasTopmost) {
    HideDialog(closed);
    if (!dialogStack.empty()) ShowDialog(dialogStack.back());
    host.SetActive(!dialogStack.empty());
  }
  if (closed->onAnswer) closed->onAnswer(answer);
}

// Closes all dialogs, beginning with the topmost one. Each reports an empty answer.
void ModalUI::CloseAll() {
  if (dialogStack.empty()) return;
  HideDialog(dialogStack.back());
  host.SetActive(false);
  // Clear the stack before the callbacks run: they may open new dialogs, which must stay open.
  const std::vector<StackedDialogPtr> closed = std::exchange(dialogStack, {});
  for (const StackedDialogPtr& stackedDialog : closed | std::views::reverse) {
    if (stackedDialog->onAnswer) stackedDialog->onAnswer("");
  }
}

bool ModalUI::TryCloseTopmost() {
  if (dialogStack.empty()) return false;
  const StackedDialogPtr topmost = dialogStack.back();
  const std::string& backButton = topmost->dialog.backButton;
  if (!backButton.empty()) HandleButtonPress(topmost, backButton);
  return dialogStack.empty() || dialogStack.back() != topmost;
}

// Handles a tap on one of the dialog's buttons: closes the dialog if `closesOnAnswer` is set, and then
// reports the button's name as the player's answer.
void ModalUI::HandleButtonPress(const StackedDialogPtr& stackedDialog, const std::string& button) {
  if (!IsOpen(stackedDialog)) return;
  const Dialog& dialog = stackedDialog->dialog;
  if (dialog.onButtonPressed) dialog.onButtonPressed(*host.FindChild(dialog.view));
  if (dialog.closesOnAnswer) {
    Close(stackedDialog, button);
  } else if (stackedDialog->onAnswer) {
    stackedDialog->onAnswer(button);
  }
}

// Shows a dialog: fills its view, an element of the layout, with the dialog's texts and buttons.
void ModalUI::ShowDialog(const StackedDialogPtr& stackedDialog) {
  const Dialog& dialog = stackedDialog->dialog;
  Ui::Element* view = host.FindChild(dialog.view);
  if (!view) {
    Log::Error("The layout has no dialog \"" + dialog.view + "\"");
    return;
  }
  SetTexts(*view, dialog.texts);
  for (const std::string& name : dialog.buttons) {
    if (auto* button = view->Find<Ui::Button>(name)) {
      // The view outlives the dialog, so its handlers must not keep the dialog in memory.
      button->onClick = [this, weakDialog = std::weak_ptr(stackedDialog), name] {
        if (const StackedDialogPtr pressedDialog = weakDialog.lock()) HandleButtonPress(pressedDialog, name);
      };
      button->SetActive(true);
    }
  }
  for (const std::string& name : dialog.hiddenButtons) {
    if (auto* element = view->Find(name)) element->SetActive(false);
  }
  if (dialog.prepareView) dialog.prepareView(*view);
  view->SetActive(true);
}

void ModalUI::HideDialog(const StackedDialogPtr& stackedDialog) {
  const Dialog& dialog = stackedDialog->dialog;
  Ui::Element* view = host.FindChild(dialog.view);
  if (!view) return;
  view->SetActive(false);
  if (dialog.onHidden) dialog.onHidden(*view);
}

}  // namespace Plotvane
