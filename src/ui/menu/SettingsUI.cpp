#include "ui/menu/SettingsUI.h"

#include <algorithm>

#include "platform/ui/Canvas.h"
#include "platform/ui/Layout.h"

namespace Plotvane {
namespace {

/// The last second of it the note fades.
constexpr float PopupSeconds = 1.5f;

}  // namespace

SettingsUI::SettingsUI(Ui::Element& screen, std::string& missing) {
  missing += Ui::Binder(screen)
                 .Bind("gameSettings", gamePart)
                 .Bind("userSettings", userPart)
                 .Bind("gameSettingsTitle", gameTitle)
                 .Bind("userSettingsTitle", userTitle)
                 .Bind("generalSettingsTitle", bothTitle)
                 .Bind("SliderMainVolume", sliders[0])
                 .Bind("SliderTextBackgroundAlpha", sliders[1])
                 .Bind("SliderAutoModeSpeed", sliders[2])
                 .Bind("textAnimation", textAnimation)
                 .Bind("BtnChangeName", changeName)
                 .Bind("BtnLanguage", language)
                 .Bind("BtnProfile", profile)
                 .Bind("userId", userIdText)
                 .Bind("copied", popup)
                 .Missing();
  if (!missing.empty()) return;
  profile->onClick = [this] { CopyUserId(); };
  popup->onFrame = [this](float seconds) {
    popupTime -= seconds;
    popup->transform.opacity = std::clamp(popupTime, 0.0f, 1.0f);
    if (popupTime <= 0) popup->SetActive(false);
  };
  popup->SetActive(false);
}

void SettingsUI::ShowParts(bool game, bool user) {
  gamePart->SetActive(game);
  userPart->SetActive(user);
  gameTitle->SetActive(!user);
  userTitle->SetActive(!game);
  bothTitle->SetActive(game && user);
}

void SettingsUI::SetSlider(SliderID id, float value, std::function<void(float)> onChange) {
  Ui::Slider& slider = *sliders[static_cast<std::size_t>(id)];
  slider.onChange = {};
  slider.SetValue(value);
  slider.onChange = std::move(onChange);
}

void SettingsUI::SetTextAnimation(bool value, std::function<void(bool)> onChange) {
  textAnimation->onChange = {};
  textAnimation->SetOn(value);
  textAnimation->onChange = std::move(onChange);
}

void SettingsUI::SetUserId(const std::string& id) {
  userId = id;
  userIdText->SetText("UserID: " + id);
}

void SettingsUI::CopyUserId() {
  const Ui::Canvas* canvas = profile->GetCanvas();
  if (canvas && canvas->copyText) canvas->copyText(userId);
  popupTime = PopupSeconds;
  popup->transform.opacity = 1;
  popup->SetActive(true);
}

}  // namespace Plotvane
