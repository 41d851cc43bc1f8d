// The save on the server.

#include "app/AppErrors.h"

namespace Plotvane {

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

}  // namespace Plotvane
