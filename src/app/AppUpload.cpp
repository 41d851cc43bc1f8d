#include "app/AppFlows.h"
#include "base/Log.h"

namespace Plotvane {
namespace {

constexpr int RefillReminder = 10001, WeeklyReminder = 10002;
constexpr int Week = 7 * 24 * 60 * 60;
/// No frame takes so long while the computer is awake.
constexpr std::chrono::seconds ShortestSleep(30);

}  // namespace

// --- Out of sight and back

void AppController::Write() {
  saves->Save();
  if (userSettings.language) userSettings.Write();
  settings.Flush();
  analytics->Flush();
  files.Finish();
}

void AppController::OnPause(bool paused) {
  stage->SetPaused(paused);
  menu->appPaused = paused;
  if (!saves->GetSaveData()) return crashData->SetSuspend(paused ? "pn" : "");
  crashData->SetSuspend(paused ? "ps" : "us");
  if (paused) {
    // No frames come from now on, and the system may end the program.
    Write();
    const auto minutes =
        std::chrono::duration_cast<std::chrono::minutes>(clock.Now() - lastUploadTime).count();
    if (minutes % 60 > 5) uploading = stage->scheduler.Start(UploadSave(false));
  } else {
    ComeBack(false);
  }
  crashData->SetSuspend(paused ? "pe" : "");
}

void AppController::NoticeSleep() {
  const Clock::Time now = clock.Now();
  const bool wasAsleep = now - std::exchange(lastFrame, now) > ShortestSleep;
  if (wasAsleep && saves->GetSaveData()) ComeBack(true);
}

void AppController::ComeBack(bool wasAsleep) {
  lastFrame = clock.Now();
  resuming.Stop();
  resuming = stage->scheduler.Start(Resume(wasAsleep));
}

Task<> AppController::Resume(bool wasAsleep) {
  auto status = co_await service->GetUserStatus();
  if (!status) Log::Error(status.error().message);
  if (status && !wasAsleep) UpdateRefillTimers(*status);
  if (status && wasAsleep) ApplyUserStatus(*status);
  co_await ShowBackBanner();
  // The network may wake long after the computer.
  for (int tries = 0; tries < 10 && wasAsleep && !status; ++tries) {
    co_await stage->scheduler.Seconds(30);
    status = co_await service->GetUserStatus();
    if (status) ApplyUserStatus(*status);
  }
}

Task<> AppController::ShowBackBanner() {
  // A game's time runs on behind a banner: whoever comes back plays it to its end first.
  const std::function<bool()> isFree = [this] {
    return std::holds_alternative<std::monostate>(stage->quickTime->CurrentGame());
  };
  co_await stage->scheduler.Until(isFree);
  Engine& engine = stage->player.engine;
  // Behind the loading screen nobody could close it, and the story would wait for that.
  const bool isLoading = !start.IsDone() || !playing.IsDone();
  if (!hasPlayed || isLoading || engine.IsPaused()) co_return;
  const Engine::Hold hold = engine.HoldClock();
  co_await menu->ShowAd(GameService::BannerPlacement::Back);
}

// --- The save on the server

bool AppController::HasProgressToUpload() {
  const auto& save = saves->GetSaveData();
  return save && save->nickName && !(lastUploaded && save->Compare(*lastUploaded));
}

Task<> AppController::UploadSave(bool tellsFailure) {
  // Nothing between a log-in and the next play.
  if (storyStarted) co_await Upload(&GameService::SaveGameProgress, tellsFailure);
}

Task<> AppController::Upload(Task<Result<>> (GameService::*send)(SaveData), bool tellsFailure) {
  // The newest next: a step between chapters may be about to bring another one.
  const std::function<bool()> isFree = [this] { return !service->IsMoving(); };
  if (service->IsMoving()) co_await stage->scheduler.Until(isFree);
  if (!HasProgressToUpload()) co_return;
  const std::optional<SaveData> save = saves->GetSaveData();
  const Result<> sent = co_await (*service.*send)(*save);
  if (sent) {
    lastUploaded = save;
    lastUploadTime = clock.Now();
  } else if (tellsFailure && !sent.error().isTakenOver) {
    co_await ShowError(sent.error().message);
  }
}

void AppController::Leave() {
  using Time = std::chrono::steady_clock;
  constexpr std::chrono::milliseconds Longest{1800}, Step{10};
  Write();
  Scheduler::Handle upload;
  if (storyStarted) upload = stage->scheduler.Start(Upload(&GameService::SaveIfLatest, false));
  const auto end = Time::now() + Longest;
  for (auto last = Time::now(); !upload.IsDone() && last < end;) {
    stage->scheduler.AwaitWork(last + Step);
    const auto now = Time::now();
    stage->scheduler.Step(std::chrono::duration<double>(now - last).count());
    last = now;
  }
  // What the upload has noted.
  files.Finish();
}

// --- Tickets that come back, and reminders

void AppController::UpdateRefillTimers(const GameService::UserStatus& status) {
  refill.Stop();
  if (status.freeTicketTime <= 0) return;
  ScheduleReminder(RefillReminder, "TICKET_REFILL_MESSAGE", "TICKET_REFILL_TITLE",
                   status.freeTicketTime - UnixNow());
  refill = stage->scheduler.Start(AwaitRefill(status.freeTicketTime));
}

Task<> AppController::AwaitRefill(int time) {
  // A device whose clock is ahead would ask again and again.
  constexpr double ShortestWait = 30;
  if (stage->scheduler.Now() < nextRefillRequest)
    co_await stage->scheduler.Seconds(nextRefillRequest - stage->scheduler.Now());
  for (int left; (left = time - UnixNow()) > 0;)
    co_await stage->scheduler.Seconds(left > 100 ? left / 10 : 0.5);
  nextRefillRequest = stage->scheduler.Now() + ShortestWait;
  const auto answer = co_await service->RequestTicketRefill();
  if (answer) ApplyUserStatus(answer->status);
}

void AppController::ScheduleReminder(int id, const std::string& title, const std::string& text, int delay) {
  if (delay < 1) return;
  notifications->Cancel(id);
  const LocalizedText& texts = stage->texts;
  if (texts.Has(title) && texts.Has(text))
    notifications->Schedule(id, texts.Get(text), texts.Get(title), delay);
}

void AppController::ScheduleWeeklyReminder() {
  ScheduleReminder(WeeklyReminder, "REMIND_USER_IN_A_WEEK", "REMIND_USER_IN_A_WEEK_TITLE", Week);
}

}  // namespace Plotvane
