#include "app/AppController.h"

namespace Plotvane {
namespace {

/// The reader moves a slider for a while: the settings are written when it rests.
constexpr double WriteDelay = 1;

}  // namespace

void AppController::InitUI(const GameService::LoginResult& login, std::vector<std::string> languages) {
  ApplyUserStatus(login.status);
  menu->languages = std::move(languages);
  menu->settings = &userSettings;
  menu->SetSocialUrls(service->GetSocialUrls());
  menu->adBanners = service->GetAdBanners();
  loginBonus = stage->scheduler.Start(menu->ShowLoginBonus(login.bonus.tickets, login.bonus.rubies));
  menu->appLinkWait = login.constants.appOpenTimeout;

  Engine& engine = stage->player.engine;
  engine.ApplyPlaybackSettings(userSettings);
  menu->onSettingsChanged = [this](const LocalUserSettings& changed) {
    settingsWrite.Stop();
    settingsWrite = stage->scheduler.Start(WriteSettingsLater());
    stage->player.engine.ApplyPlaybackSettings(changed);
  };
  menu->onLanguageSelected = [this](const std::string& title) { ChangeLanguage(title); };
  menu->onMenuOpened = [this] { menuHold = stage->player.engine.PauseClock(); };
  menu->onMenuClosed = [this](bool byPlayer) {
    if (!byPlayer) return menuHold.reset();
    stage->scheduler.Start(FinishMenu());
  };
  menu->onExit = [this] {
    if (onQuit) onQuit();
  };
  InitRewards(login.bonus);
}

Task<> AppController::FinishMenu() {
  co_await menu->ShowAd(GameService::BannerPlacement::Menu);
  menuHold.reset();
}

Task<> AppController::WriteSettingsLater() {
  co_await stage->scheduler.Seconds(WriteDelay);
  userSettings.Write();
}

}  // namespace Plotvane
