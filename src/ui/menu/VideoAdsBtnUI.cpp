#include "ui/menu/VideoAdsBtnUI.h"

#include "platform/ui/Layout.h"

namespace Plotvane {

// Sets up the button that starts a video ad. It ignores taps until the countdown to the next ad has ended.
VideoAdsBtnUI::VideoAdsBtnUI(Ui::Button& button, const Clock& clock, std::string& layoutErrors)
    : button(button) {
  Ui::Text* countdownLabel = nullptr;
  layoutErrors += Ui::Binder(button)
                      .Bind("on", availableContent)
                      .Bind("off", waitingContent)
                      .Bind("videoTimer", countdownLabel)
                      .Errors();
  if (!layoutErrors.empty()) return;  // The caller then discards this object.
  countdown.emplace(*countdownLabel, clock);
  button.onFrame = [this](float) { UpdateAvailability(); };
  button.onClick = [this] {
    if (countdown->SecondsLeft() == 0 && onClick) onClick();
  };
  SetVisible(false);
}

void VideoAdsBtnUI::StartCountdown(int seconds) {
  countdown->StartCountdown(seconds);
  UpdateAvailability();
}

void VideoAdsBtnUI::UpdateAvailability() {
  countdown->UpdateTimer();
  const bool isAvailable = countdown->SecondsLeft() == 0;
  availableContent->SetActive(isAvailable);
  waitingContent->SetActive(!isAvailable);
}

}  // namespace Plotvane
