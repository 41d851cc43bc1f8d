#include "app/AppController.h"

namespace Plotvane {
namespace {

/// Debounces writing the settings, as dragging a slider changes them many times.
constexpr double SettingsWriteDelaySeconds = 1;

}  // namespace

// Passes the data from the log-in to the menus, and shows the log-in bonus.
void AppController::InitUI(const GameService::LoginResult& login) {
  ApplyUserStatus(login.status);
  menu->settings = &userSettings;
  menu->SetSocialUrls(service->GetSocialUrls());
  menu->adBanners = service->GetAdBanners();
  menu->appOpenTimeout = login.constants.appOpenTimeout;
  stage->storyPlayer.engine.ApplyPlaybackSettings(userSettings);
  ConnectMenuCallbacks();
  ConnectRewardButtons(login.bonus);
  loginBonusTask = stage->scheduler.Start(menu->ShowLoginBonus(login.bonus.tickets, login.bonus.rubies));
}

void AppController::ConnectMenuCallbacks() {
  menu->onSettingsChanged = [this](const LocalUserSettings& changed) { ApplySettings(changed); };
  menu->onLanguageSelected = [this](const std::string& language) { RestartInLanguage(language); };
  menu->onMenuOpened = [this] { menuPauseLock = stage->storyPlayer.engine.PauseClock(); };
  menu->onMenuClosed = [this](bool byPlayer) { ContinueAfterMenu(byPlayer); };
  menu->onExit = [this] {
    if (onQuit) onQuit();
  };
}

void AppController::ContinueAfterMenu(bool wasClosedByPlayer) {
  if (wasClosedByPlayer) {
    stage->scheduler.Start(ShowAdThenContinueStory());
  } else {
    menuPauseLock.reset();
  }
}

Task<> AppController::ShowAdThenContinueStory() {
  co_await menu->ShowAd(GameService::BannerPlacement::Menu);
  menuPauseLock.reset();
}

void AppController::ApplySettings(const LocalUserSettings& changed) {
  settingsWriteTask.Stop();
  settingsWriteTask = stage->scheduler.Start(WriteSettingsAfterDelay());
  stage->storyPlayer.engine.ApplyPlaybackSettings(changed);
}

Task<> AppController::WriteSettingsAfterDelay() {
  co_await stage->scheduler.Delay(SettingsWriteDelaySeconds);
  userSettings.Write();
}

}  // namespace Plotvane
