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

ModalUI::OpenDialogPtr ModalUI::Push(Dialog dialog, OnAnswer onAnswer) {
  const auto openDialog =
      std::make_shared<const OpenDialog>(OpenDialog{std::move(dialog), std::move(onAnswer)});
  if (!openDialogs.empty()) HideDialog(openDialogs.back());
  openDialogs.push_back(openDialog);
  host.SetActive(true);
  ShowDialog(openDialog);
  return openDialog;
}

Task<std::string> ModalUI::PushAndWaitForButton(Scheduler& scheduler, Dialog dialog) {
  const Promise<std::string> answer;
  Push(std::move(dialog), [answer](const std::string& button) { answer.Set(button); });
  return answer.Wait(scheduler);
}

bool ModalUI::IsOpen(const OpenDialogPtr& openDialog) const {
  return std::ranges::find(openDialogs, openDialog) != openDialogs.end();
}

// Closes a dialog, shows the one below it if there is one, and then reports the player's answer.
void ModalUI::Close(const OpenDialogPtr& openDialog, const std::string& answer) {
  if (!IsOpen(openDialog)) return;
  // Copy the pointer: `openDialog` may refer to an element of `openDialogs` that is erased below.
  const OpenDialogPtr closed = openDialog;
  const bool wasTopmost = openDialogs.back() == closed;
  std::erase(openDialogs, closed);
  if (wasTopmost) {
    HideDialog(closed);
    if (!openDialogs.empty()) ShowDialog(openDialogs.back());
    host.SetActive(!openDialogs.empty());
  }
  if (closed->onAnswer) closed->onAnswer(answer);
}

// Closes all dialogs, beginning with the topmost one. Each reports an empty answer.
void ModalUI::CloseAll() {
  if (openDialogs.empty()) return;
  HideDialog(openDialogs.back());
  host.SetActive(false);
  // Clear the stack before the callbacks run: they may open new dialogs, which must stay open.
  const std::vector<OpenDialogPtr> closed = std::exchange(openDialogs, {});
  for (const OpenDialogPtr& openDialog : closed | std::views::reverse) {
    if (openDialog->onAnswer) openDialog->onAnswer("");
  }
}

bool ModalUI::TryCloseTopmost() {
  if (openDialogs.empty()) return false;
  const OpenDialogPtr topmost = openDialogs.back();
  const std::string& backButton = topmost->dialog.backButton;
  if (!backButton.empty()) HandleButtonPress(topmost, backButton);
  return openDialogs.empty() || openDialogs.back() != topmost;
}

// Handles a tap on one of the dialog's buttons: closes the dialog if `closesOnAnswer` is set, and then
// reports the button's name as the player's answer.
void ModalUI::HandleButtonPress(const OpenDialogPtr& openDialog, const std::string& button) {
  if (!IsOpen(openDialog)) return;
  const Dialog& dialog = openDialog->dialog;
  if (dialog.onButtonPressed) dialog.onButtonPressed(*host.FindChild(dialog.view));
  if (dialog.closesOnAnswer) {
    Close(openDialog, button);
  } else if (openDialog->onAnswer) {
    openDialog->onAnswer(button);
  }
}

// Shows a dialog: fills its view, an element of the layout, with the dialog's texts and buttons.
void ModalUI::ShowDialog(const OpenDialogPtr& openDialog) {
  const Dialog& dialog = openDialog->dialog;
  Ui::Element* view = host.FindChild(dialog.view);
  if (!view) {
    Log::Error("The layout has no dialog \"" + dialog.view + "\"");
    return;
  }
  SetTexts(*view, dialog.texts);
  for (const std::string& name : dialog.buttons) {
    if (auto* button = view->Find<Ui::Button>(name)) {
      // The view outlives the dialog, so its handlers must not keep the dialog in memory.
      button->onClick = [this, weakDialog = std::weak_ptr(openDialog), name] {
        if (const OpenDialogPtr pressedDialog = weakDialog.lock()) HandleButtonPress(pressedDialog, name);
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

void ModalUI::HideDialog(const OpenDialogPtr& openDialog) {
  const Dialog& dialog = openDialog->dialog;
  Ui::Element* view = host.FindChild(dialog.view);
  if (!view) return;
  view->SetActive(false);
  if (dialog.onHidden) dialog.onHidden(*view);
}

}  // namespace Plotvane
