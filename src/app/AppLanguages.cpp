#include <algorithm>
#include <ctime>
#include <string_view>

#include <langinfo.h>
#include <locale.h>

#include "api/DeviceInfo.h"
#include "app/AppErrors.h"
#include "app/FirstShaders.h"
#include "base/Assets.h"
#include "platform/files/Files.h"
#include "ui/common/NonBreakingText.h"

namespace Plotvane {
namespace {

constexpr const char* Russian = "Русский";

/// The time of day as people write it where the player lives.
std::string LocalTime(int unixSeconds) {
  const std::time_t time = unixSeconds;
  std::tm local{};
  localtime_r(&time, &local);
  const locale_t system = newlocale(LC_TIME_MASK, "", nullptr);
  const locale_t habits = system ? system : newlocale(LC_TIME_MASK, "C", nullptr);
  // Systems only tell how the time is written with its seconds.
  const std::string_view full = nl_langinfo_l(T_FMT, habits);
  const bool hasHalfDays = full.find("%r") != full.npos || full.find("%p") != full.npos;
  char text[64];
  const std::size_t length =
      strftime_l(text, sizeof text, hasHalfDays ? "%-I:%M %p" : "%H:%M", &local, habits);
  freelocale(habits);
  return std::string(text, length);
}

}  // namespace

Task<std::vector<std::string>> AppController::Localize() {
  ShowTexts(userSettings.language.value_or(""), service->GetCachedTexts().value_or(LocalizedText::Table()));
  service->SetForceUpdateHandler([this] {
    ShowServerNotAvailable("", stage->texts.Get("FORCE_UPDATE_MESSAGE"),
                           service->GetSocialUrls().storeUrl.value_or(""));
  });
  service->OnMaintenance([this](int endTime, const std::string& link, const std::string& russianLink) {
    const LocalizedText& texts = stage->texts;
    if (endTime < 1) return ShowServerNotAvailable("", texts.Get("MAINTENANCE_MESSAGE"), "");
    std::string message = texts.Get("MAINTENANCE_MESSAGE2");
    if (const auto at = message.find("{0}"); at != message.npos)
      message.replace(at, 3, NonBreakingText::Apply(LocalTime(endTime)));
    const bool isRussian = userSettings.language == Russian && !russianLink.empty();
    ShowServerNotAvailable(texts.Get("MAINTENANCE_TITLE"), message, isRussian ? russianLink : link);
  });

  const auto download = [this] { return service->DownloadLanguageList(); };
  std::vector<std::string> titles = co_await Insist(download);
  while (titles.empty()) {
    co_await ShowError("Language list is empty");
    titles = co_await Insist(download);
  }
  std::string title = userSettings.language.value_or("");
  if (std::ranges::find(titles, title) == titles.end()) title = titles.size() == 1 ? titles.front() : "";
  if (title.empty()) {
    const auto codeOf = [this](const std::string& each) { return service->GetLanguageCode(each); };
    const auto ofSystem = std::ranges::find(titles, DeviceInfo::GetLanguage(), codeOf);
    const std::string marked = ofSystem == titles.end() ? titles.front() : *ofSystem;
    FinishShaders(window.GetGraphics(), stage->workers);  // nobody chooses so fast
    title = co_await loading->ShowList(stage->texts.Get("CHOOSE_LANGUAGE"), titles, marked);
  }
  co_await SetLanguage(title);
  co_return titles;
}

Task<> AppController::SetLanguage(std::string title) {
  stage->SetLanguage(title);
  // What goes wrong from now on is told in it.
  ShowTexts(title, {});
  // The server keeps what arrives from now on as a place in the new language.
  const std::function<bool()> isUploaded = [this] { return !service->IsMoving(); };
  if (service->IsMoving()) co_await stage->scheduler.Until(isUploaded);
  const auto tell = [this, title] { return service->SetLanguage(title); };
  co_await Insist(tell);
  if (userSettings.language != title) {
    userSettings.language = title;
    userSettings.Write();
  }
  const auto download = [this] { return service->DownloadI18N(); };
  const GameService::Texts texts = co_await Insist(download);
  ShowTexts(title, texts);
}

void AppController::ShowTexts(const std::string& language, const LocalizedText::Table& fromServer) {
  LocalizedText::Table texts = LocalizedText::ReadTable(AssetPath("texts/en.txt"));
  std::string code = service->GetLanguageCode(language);
  if (code.empty()) code = DeviceInfo::GetLanguage();
  const auto own = AssetPath("texts/" + code + ".txt");
  if (code != "en" && Files::IsPlainName(code) && std::filesystem::exists(own)) {
    for (auto& [key, text] : LocalizedText::ReadTable(own)) texts[key] = text;
  }
  for (const auto& [key, text] : fromServer) texts[key] = text;
  stage->texts.SetI18N(texts);
}

void AppController::ShowServerNotAvailable(std::string caption, std::string message, std::string link) {
  // Many calls may hear of it at once.
  if (blocked.IsDone())
    blocked = stage->scheduler.Start(Block(std::move(caption), std::move(message), std::move(link)));
}

Task<> AppController::Block(std::string caption, std::string message, std::string link) {
  const Engine::Hold hold = stage->player.engine.HoldEverything();
  loading->ShowScreen(true);
  while (true) {
    co_await loading->ShowMessage(caption, message);
    if (!link.empty()) outside.links->Open(link);
  }
}

}  // namespace Plotvane
