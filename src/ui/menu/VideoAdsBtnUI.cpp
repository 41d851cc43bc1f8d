#include "ui/menu/VideoAdsBtnUI.h"

#include "platform/ui/Layout.h"

namespace Plotvane {

VideoAdsBtnUI::VideoAdsBtnUI(Ui::Button& button, const Clock& clock, std::string& missing) : button(button) {
  Ui::Text* label = nullptr;
  missing += Ui::Binder(button).Bind("on", on).Bind("off", off).Bind("videoTimer", label).Missing();
  if (!missing.empty()) return;
  counter.emplace(*label, clock);
  button.onFrame = [this](float) { Update(); };
  button.onClick = [this] {
    if (counter->SecondsLeft() == 0 && onClick) onClick();
  };
  SetVisible(false);
}

void VideoAdsBtnUI::SetTimer(int seconds) {
  counter->StartCountdown(seconds);
  Update();
}

void VideoAdsBtnUI::Update() {
  counter->UpdateTimer();
  on->SetActive(counter->SecondsLeft() == 0);
  off->SetActive(!on->IsActive());
}

}  // namespace Plotvane
