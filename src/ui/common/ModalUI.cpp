#include "ui/common/ModalUI.h"

#include <algorithm>

#include "base/Log.h"
#include "platform/ui/Button.h"
#include "platform/ui/Text.h"

namespace Plotvane {

ModalUI::ModalUI(Ui::Element& host) : host(host) {
  for (const auto& view : host.Children()) view->SetActive(false);
  host.SetActive(false);
}

ModalUI::Entry ModalUI::Push(Dialog dialog) {
  const auto entry = std::make_shared<const Dialog>(std::move(dialog));
  if (HasOpen()) Hide(entries.back());
  entries.push_back(entry);
  host.SetActive(true);
  Show(entry);
  return entry;
}

void ModalUI::CloseModal(const Entry& entry) {
  const auto place = std::ranges::find(entries, entry);
  if (place == entries.end()) return;
  const bool wasTopmost = place + 1 == entries.end();
  entries.erase(place);
  if (!wasTopmost) return;
  Hide(entry);
  if (HasOpen()) Show(entries.back());
  host.SetActive(HasOpen());
}

void ModalUI::CloseAll() {
  if (!HasOpen()) return;
  Hide(entries.back());
  entries.clear();
  host.SetActive(false);
}

bool ModalUI::TryCloseTopmost() {
  if (!HasOpen()) return false;
  const Entry topmost = entries.back();
  if (topmost->back) Answer(topmost, topmost->back)();
  return !HasOpen() || entries.back() != topmost;
}

void ModalUI::ShowMessage(const std::string& caption, const std::string& message, Action onOK) {
  if (!onOK) onOK = [] {};
  Push({.view = "ModalMessage",
        .texts = {{"caption", caption}, {"message", message}},
        .buttons = {{"ok", onOK}},
        .hidden = {},
        .back = onOK});
}

void ModalUI::Show(const Entry& entry) {
  Ui::Element* view = host.Child(entry->view);
  if (!view) {
    Log::Error("There is no dialog \"" + entry->view + "\"");
    return;
  }
  for (const auto& [name, text] : entry->texts) {
    if (auto* element = view->Find<Ui::Text>(name)) {
      element->SetText(text);
      element->SetActive(!text.empty());
    }
  }
  for (const auto& [name, action] : entry->buttons) {
    if (auto* button = view->Find<Ui::Button>(name)) {
      button->onClick = Answer(entry, action);
      button->SetActive(true);
    }
  }
  for (const std::string& name : entry->hidden) {
    if (auto* element = view->Find(name)) element->SetActive(false);
  }
  view->SetActive(true);
}

void ModalUI::Hide(const Entry& entry) {
  if (Ui::Element* view = host.Child(entry->view)) view->SetActive(false);
}

ModalUI::Action ModalUI::Answer(const Entry& entry, const Action& action) {
  if (!entry->closesItself) return action;
  // The view keeps the action, and the entry the view's: only a weak reference lets go of both.
  return [this, weak = std::weak_ptr(entry), action] {
    const Entry open = weak.lock();
    if (!open || std::ranges::find(entries, open) == entries.end()) return;
    CloseModal(open);
    if (action) action();
  };
}

}  // namespace Plotvane
