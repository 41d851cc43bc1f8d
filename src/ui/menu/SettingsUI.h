#pragma once

#include <functional>
#include <string>

#include "platform/ui/Button.h"
#include "platform/ui/Slider.h"
#include "platform/ui/Text.h"
#include "platform/ui/Toggle.h"

namespace Plotvane {

/// The settings screen. It has two sections, which can be shown alone or together: game settings such as the
/// volume, and user settings such as the player's name.
class SettingsUI {
 public:
  /// If the layout lacks a required element, appends an error message to `layoutErrors`.
  SettingsUI(Ui::Element& screen, std::string& layoutErrors);

  void ShowSections(bool hasGameSettings, bool hasUserSettings);

  enum class SliderID { MainVolume, TextBackgroundAlpha, AutoModeSpeed };
  // These functions set the value of a setting. `onChange` is called only when the player changes it.
  void SetSlider(SliderID id, float value, std::function<void(float)> onChange);
  void SetTextAnimation(bool value, std::function<void(bool)> onChange);

  /// Shows the user ID. The player can tap the ID to copy it to the clipboard.
  void SetUserId(const std::string& id);
  /// Copies the user ID to the clipboard and briefly shows a confirmation.
  void CopyUserId();
  void SetNickname(const std::string& name) { nicknameText->SetText(name); }
  void SetLanguage(const std::string& displayedName) { languageText->SetText(displayedName); }
  void SetChangeNameHandler(std::function<void()> onClick) { changeNameButton->onClick = std::move(onClick); }
  void SetChangeLanguageHandler(std::function<void()> onClick) {
    languageButton->onClick = std::move(onClick);
  }

 private:
  void UpdateCopiedNotice(float seconds);

  Ui::Element *gameSection = nullptr, *userSection = nullptr;
  Ui::Element *gameTitle = nullptr, *userTitle = nullptr, *generalTitle = nullptr;
  Ui::Element* copiedNotice = nullptr;
  /// Indexed by `SliderID`.
  Ui::Slider* sliders[3] = {};
  Ui::Toggle* textAnimationToggle = nullptr;
  Ui::Button *changeNameButton = nullptr, *languageButton = nullptr, *copyUserIdButton = nullptr;
  Ui::Text *userIdText = nullptr, *nicknameText = nullptr, *languageText = nullptr;
  std::string userId;
  float copiedNoticeSecondsLeft = 0;
};

}  // namespace Plotvane
