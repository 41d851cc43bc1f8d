#pragma once

#include <functional>
#include <string>

#include "platform/ui/Button.h"
#include "platform/ui/Slider.h"
#include "platform/ui/Text.h"
#include "platform/ui/Toggle.h"

namespace Plotvane {

/// How the player reads, and who the player is: two parts of one screen that are shown alone or together.
class SettingsUI {
 public:
  SettingsUI(Ui::Element& screen, std::string& missing);

  void ShowParts(bool game, bool user);

  enum class SliderID { MainVolume, TextBackgroundAlpha, AutoModeSpeed };
  /// `onChange` hears of the player's changes alone.
  void SetSlider(SliderID id, float value, std::function<void(float)> onChange);
  void SetTextAnimation(bool value, std::function<void(bool)> onChange);

  /// A tap on it copies it, and a note says so for a moment.
  void SetUserId(const std::string& id);
  void CopyUserId();
  void SetNameButton(std::function<void()> onClick) { changeName->onClick = std::move(onClick); }
  void SetLanguageButton(std::function<void()> onClick) { language->onClick = std::move(onClick); }

 private:
  Ui::Element *gamePart = nullptr, *userPart = nullptr, *gameTitle = nullptr, *userTitle = nullptr,
              *bothTitle = nullptr, *popup = nullptr;
  Ui::Slider* sliders[3] = {};
  Ui::Toggle* textAnimation = nullptr;
  Ui::Button *changeName = nullptr, *language = nullptr, *profile = nullptr;
  Ui::Text* userIdText = nullptr;
  std::string userId;
  float popupTime = 0;
};

}  // namespace Plotvane
