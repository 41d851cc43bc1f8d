#include "ui/common/ModalUI.h"

#include <algorithm>

#include "base/Log.h"
#include "platform/ui/Button.h"
#include "platform/ui/Text.h"

namespace Plotvane {

ModalUI::Dialog ModalUI::Message(std::string caption, std::string message) {
  return {.view = "ModalMessage",
          .texts = {{"caption", std::move(caption)}, {"message", std::move(message)}},
          .buttons = {"ok"},
          .backButton = "ok"};
}

ModalUI::Dialog ModalUI::Confirm(std::string caption, std::string message) {
  return {.view = "ModalConfirm",
          .texts = {{"caption", std::move(caption)}, {"message", std::move(message)}},
          .buttons = {"confirm", "cancel"},
          .backButton = "cancel"};
}

ModalUI::ModalUI(Ui::Element& host) : host(host) {
  for (const auto& view : host.Children()) view->SetActive(false);
  host.SetActive(false);
}

ModalUI::Entry ModalUI::Push(Dialog dialog, OnAnswer onAnswer) {
  const auto entry = std::make_shared<const Open>(Open{std::move(dialog), std::move(onAnswer)});
  if (HasOpen()) Hide(entries.back());
  entries.push_back(entry);
  host.SetActive(true);
  Show(entry);
  return entry;
}

Task<std::string> ModalUI::Ask(Scheduler& scheduler, Dialog dialog) {
  const Promise<std::string> answer;
  Push(std::move(dialog), [answer](const std::string& button) { answer.Set(button); });
  return answer.Wait(scheduler);
}

bool ModalUI::IsOpen(const Entry& entry) const {
  return std::ranges::find(entries, entry) != entries.end();
}

void ModalUI::Close(const Entry& entry, const std::string& answer) {
  if (!IsOpen(entry)) return;
  const Entry closed = entry;  // the caller's may be one of `entries`
  const bool wasTopmost = entries.back() == closed;
  std::erase(entries, closed);
  if (wasTopmost) {
    Hide(closed);
    if (HasOpen()) Show(entries.back());
    host.SetActive(HasOpen());
  }
  if (closed->onAnswer) closed->onAnswer(answer);
}

void ModalUI::CloseAll() {
  if (!HasOpen()) return;
  Hide(entries.back());
  host.SetActive(false);
  // Whoever hears of it may open a new dialog.
  for (auto closed = std::exchange(entries, {}); !closed.empty(); closed.pop_back()) {
    if (closed.back()->onAnswer) closed.back()->onAnswer("");
  }
}

bool ModalUI::TryCloseTopmost() {
  if (!HasOpen()) return false;
  const Entry topmost = entries.back();
  if (!topmost->dialog.backButton.empty()) Press(topmost, topmost->dialog.backButton);
  return !HasOpen() || entries.back() != topmost;
}

void ModalUI::Press(const Entry& entry, const std::string& button) {
  if (!entry || !IsOpen(entry)) return;
  if (entry->dialog.onButtonPressed) entry->dialog.onButtonPressed(*host.FindChild(entry->dialog.view));
  if (entry->dialog.closesOnAnswer) return Close(entry, button);
  if (entry->onAnswer) entry->onAnswer(button);
}

void ModalUI::Show(const Entry& entry) {
  const Dialog& dialog = entry->dialog;
  Ui::Element* view = host.FindChild(dialog.view);
  if (!view) {
    Log::Error("There is no dialog \"" + dialog.view + "\"");
    return;
  }
  for (const auto& [name, text] : dialog.texts) {
    if (auto* element = view->Find<Ui::Text>(name)) {
      element->SetText(text);
      element->SetActive(!text.empty());
    }
  }
  for (const std::string& name : dialog.buttons) {
    if (auto* button = view->Find<Ui::Button>(name)) {
      // The view keeps the action, and the stack the dialog.
      button->onClick = [this, open = std::weak_ptr(entry), name] { Press(open.lock(), name); };
      button->SetActive(true);
    }
  }
  for (const std::string& name : dialog.hiddenButtons) {
    if (auto* element = view->Find(name)) element->SetActive(false);
  }
  if (dialog.prepareView) dialog.prepareView(*view);
  view->SetActive(true);
}

void ModalUI::Hide(const Entry& entry) {
  if (Ui::Element* view = host.FindChild(entry->dialog.view)) view->SetActive(false);
}

}  // namespace Plotvane
