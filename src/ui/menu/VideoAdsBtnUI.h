#pragma once

#include <functional>

#include "platform/ui/Button.h"
#include "ui/menu/CountdownLabelUI.h"

namespace Plotvane {

/// The button that starts a rewarded video ad. While no ad is available, it ignores taps and shows the
/// remaining waiting time.
class VideoAdsBtnUI {
 public:
  /// If the layout lacks a required element, appends an error message to `layoutErrors`.
  VideoAdsBtnUI(Ui::Button& button, const Clock& clock, std::string& layoutErrors);

  /// Sets the time until the player can watch the next ad.
  void StartCountdown(int seconds);
  void SetVisible(bool visible) { button.SetActive(visible); }

  std::function<void()> onClick;

 private:
  void UpdateAvailability();

  Ui::Button& button;
  /// Contents of the button while an ad is available, and while the player has to wait for one.
  Ui::Element *availableContent = nullptr, *waitingContent = nullptr;
  std::optional<CountdownLabelUI> countdown;
};

}  // namespace Plotvane
