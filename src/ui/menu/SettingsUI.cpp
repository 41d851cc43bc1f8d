#include "ui/menu/SettingsUI.h"

#include <algorithm>

#include "platform/ui/Canvas.h"
#include "platform/ui/Layout.h"

namespace Plotvane {
namespace {

/// How long the "copied" message is shown, including a fade-out of one second.
constexpr float CopiedNoticeSeconds = 1.5f;

}  // namespace

// Finds the elements of the settings screen in its layout. The owner then sets the values and handlers
// of the controls, with `SetSlider` and similar functions.
SettingsUI::SettingsUI(Ui::Element& screen, std::string& layoutErrors) {
  layoutErrors += Ui::Binder(screen)
                      .Bind("gameSettings", gameSection)
                      .Bind("userSettings", userSection)
                      .Bind("gameSettingsTitle", gameTitle)
                      .Bind("userSettingsTitle", userTitle)
                      .Bind("generalSettingsTitle", generalTitle)
                      .Bind("SliderMainVolume", sliders[0])
                      .Bind("SliderTextBackgroundAlpha", sliders[1])
                      .Bind("SliderAutoModeSpeed", sliders[2])
                      .Bind("textAnimation", textAnimationToggle)
                      .Bind("BtnChangeName", changeNameButton)
                      .Bind("BtnLanguage", languageButton)
                      .Bind("BtnProfile", copyUserIdButton)
                      .Bind("userId", userIdText)
                      .Bind("nickname", nicknameText)
                      .Bind("languageName", languageText)
                      .Bind("copied", copiedNotice)
                      .Errors();
  if (!layoutErrors.empty()) return;  // The caller then discards this object.
  copyUserIdButton->onClick = [this] { CopyUserId(); };
  copiedNotice->onFrame = [this](float seconds) { UpdateCopiedNotice(seconds); };
  copiedNotice->SetActive(false);
}

void SettingsUI::ShowSections(bool hasGameSettings, bool hasUserSettings) {
  gameSection->SetActive(hasGameSettings);
  userSection->SetActive(hasUserSettings);
  gameTitle->SetActive(!hasUserSettings);
  userTitle->SetActive(!hasGameSettings);
  generalTitle->SetActive(hasGameSettings && hasUserSettings);
}

void SettingsUI::SetSlider(SliderID id, float value, std::function<void(float)> onChange) {
  Ui::Slider& slider = *sliders[static_cast<std::size_t>(id)];
  slider.onChange = {};  // `SetValue` would call it.
  slider.SetValue(value);
  slider.onChange = std::move(onChange);
}

void SettingsUI::SetTextAnimation(bool value, std::function<void(bool)> onChange) {
  textAnimationToggle->onChange = {};  // `SetOn` would call it.
  textAnimationToggle->SetOn(value);
  textAnimationToggle->onChange = std::move(onChange);
}

void SettingsUI::SetUserId(const std::string& id) {
  userId = id;
  userIdText->SetText("UserID: " + id);
}

void SettingsUI::CopyUserId() {
  const Ui::Canvas* canvas = copyUserIdButton->GetCanvas();
  if (canvas && canvas->copyText) canvas->copyText(userId);
  copiedNoticeSecondsLeft = CopiedNoticeSeconds;
  copiedNotice->transform.opacity = 1;
  copiedNotice->SetActive(true);
}

// Lets the message about the copied user ID fade out during its last second, and then hides it.
void SettingsUI::UpdateCopiedNotice(float seconds) {
  copiedNoticeSecondsLeft -= seconds;
  copiedNotice->transform.opacity = std::clamp(copiedNoticeSecondsLeft, 0.0f, 1.0f);
  if (copiedNoticeSecondsLeft <= 0) copiedNotice->SetActive(false);
}

}  // namespace Plotvane
