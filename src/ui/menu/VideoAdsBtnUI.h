#pragma once

#include <functional>

#include "platform/ui/Button.h"
#include "ui/menu/CountdownLabelUI.h"

namespace Plotvane {

/// Offers a video, or shows how long the player has to wait for the next one.
class VideoAdsBtnUI {
 public:
  VideoAdsBtnUI(Ui::Button& button, const Clock& clock, std::string& missing);

  void SetTimer(int seconds);
  void SetVisible(bool visible) { button.SetActive(visible); }

  std::function<void()> onClick;

 private:
  void Update();

  Ui::Button& button;
  Ui::Element *on = nullptr, *off = nullptr;
  std::optional<CountdownLabelUI> counter;
};

}  // namespace Plotvane
