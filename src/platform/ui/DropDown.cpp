#include "platform/ui/DropDown.h"

#include <algorithm>

#include "platform/ui/Attribute.h"
#include "platform/ui/Canvas.h"
#include "platform/ui/ScrollView.h"
#include "platform/ui/Text.h"

namespace Plotvane::Ui {

namespace {

constexpr float Gap = 8;

}  // namespace

DropDown::DropDown(const DropDown& other)
    : Button(other), options(other.options), selected(other.selected), accent(other.accent) {}

void DropDown::SetOptions(std::vector<std::string> newOptions) {
  options = std::move(newOptions);
  ShowSelected();
}

void DropDown::Select(int index) {
  selected = index;
  ShowSelected();
}

void DropDown::ShowSelected() {
  auto* shown = FindKind<Text>();
  const bool exists = selected >= 0 && selected < static_cast<int>(options.size());
  if (shown) shown->SetText(exists ? options[static_cast<std::size_t>(selected)] : "");
}

void DropDown::Choose(int index) {
  if (index == selected) return;
  Select(index);
  if (const auto action = onChange) action(index);
}

void DropDown::OnTap() {
  Canvas* canvas = GetCanvas();
  if (!canvas || options.empty()) return;
  const Rect place = ToCanvas().Bounds(Area());
  const Rect screen = canvas->Root().Area();

  // The list opens to the side that has more room.
  const bool opensDown = place.y - screen.y > screen.Top() - place.Top();
  const float room = (opensDown ? place.y - screen.y : screen.Top() - place.Top()) - 2 * Gap;
  auto list = MakeList();
  list->entrance = opensDown ? Entrance::Drop : Entrance::Rise;
  list->ChangeBox([&](Box& box) {
    box.width = Length::Units(place.width);
    box.maximumHeight = room;
    box.placeY = opensDown ? Place::Start : Place::End;
    box.margin = {place.x, opensDown ? screen.Top() - place.y + Gap : 0, 0,
                  opensDown ? 0 : place.Top() + Gap};
  });

  auto popup = std::make_shared<Element>();
  popup->SetWidth(Length::Fill());
  popup->SetHeight(Length::Fill());
  auto outside = std::make_shared<Button>();
  outside->SetWidth(Length::Fill());
  outside->SetHeight(Length::Fill());
  const std::weak_ptr<Element> weakPopup = popup;
  const auto close = [weakPopup] {
    if (const auto open = weakPopup.lock()) open->Remove();
  };
  outside->onClick = close;
  popup->Add(outside);
  popup->Add(list);
  popup->onFrame = [close, owner = weak_from_this()](float) {
    const auto button = owner.lock();
    if (!button || !button->IsShown()) close();
  };
  canvas->AddBackReceiver(canvas->ShowPopup(popup), [close] {
    close();
    return true;
  });
}

std::shared_ptr<Element> DropDown::MakeList() {
  auto list = std::make_shared<ScrollView>();
  list->look = look;
  list->look.fill.a = 1;
  list->look.shadow = 28;
  auto rows = std::make_shared<Element>();
  rows->ChangeBox([](Box& box) {
    box.width = Length::Fill();
    box.arrangement = Arrangement::Column;
    box.padding = {Gap, Gap, Gap, Gap};
  });
  const Text* shown = FindKind<Text>();
  for (std::size_t i = 0; i < options.size(); ++i) {
    auto row = std::make_shared<Button>();
    row->look.radius = std::max(0.0f, look.radius - Gap);
    row->isMain = static_cast<int>(i) == selected;
    if (row->isMain) row->look.fill = accent;
    row->ChangeBox([&](Box& box) {
      box.width = Length::Fill();
      box.height = Length::Units(Area().height);
      box.childrenY = Place::Center;
      box.padding = {GetBox().padding.left - Gap, 0, GetBox().padding.right - Gap, 0};
    });
    auto label = shown ? std::static_pointer_cast<Text>(shown->Copy()) : std::make_shared<Text>();
    label->SetText(options[i]);
    row->Add(std::move(label));
    row->onClick = [owner = weak_from_this(), list = std::weak_ptr<Element>(list),
                    index = static_cast<int>(i)] {
      const auto open = list.lock();
      if (open && open->Parent()) open->Parent()->Remove();
      if (const auto button = std::dynamic_pointer_cast<DropDown>(owner.lock())) button->Choose(index);
    };
    rows->Add(std::move(row));
  }
  list->Add(std::move(rows));
  return list;
}

bool DropDown::ReadAttribute(const Attribute& attribute) {
  if (attribute.name == "accent") return accent = attribute.AsColor(), true;
  return Button::ReadAttribute(attribute);
}

}  // namespace Plotvane::Ui
