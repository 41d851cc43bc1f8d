// The server rests, or wants a newer game: then there is nothing to play.

#include <ctime>
#include <string_view>

#include <langinfo.h>
#include <locale.h>

#include "app/AppController.h"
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

void AppController::AwaitMaintenance() {
  service->SetForceUpdateHandler([this] {
    ShowServerNotAvailable("", stage->texts.Get("FORCE_UPDATE_MESSAGE"),
                           service->GetSocialUrls().storeUrl.value_or(""));
  });
  service->OnMaintenance([this](int endTime, const std::string& link, const std::string& russianLink) {
    const LocalizedText& texts = stage->texts;
    if (endTime < 1) return ShowServerNotAvailable("", texts.Get("MAINTENANCE_MESSAGE"), "");
    const std::string message =
        texts.Get("MAINTENANCE_MESSAGE2", {NonBreakingText::Apply(LocalTime(endTime))});
    const bool isRussian = userSettings.language == Russian && !russianLink.empty();
    ShowServerNotAvailable(texts.Get("MAINTENANCE_TITLE"), message, isRussian ? russianLink : link);
  });
}

void AppController::ShowServerNotAvailable(std::string caption, std::string message, std::string link) {
  // Many calls may hear of it at once.
  if (blocked.IsDone())
    blocked = stage->scheduler.Start(Block(std::move(caption), std::move(message), std::move(link)));
}

Task<> AppController::Block(std::string caption, std::string message, std::string link) {
  const Engine::PauseLock hold = stage->player.engine.PauseEngine();
  loading->ShowScreen(true);
  while (true) {
    co_await loading->ShowMessage(caption, message);
    if (!link.empty()) externalServices.links->Open(link);
  }
}

}  // namespace Plotvane
