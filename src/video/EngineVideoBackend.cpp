#include "video/EngineVideoBackend.h"

#include "base/Log.h"
#include "platform/files/Files.h"
#include "video/TemporaryClip.h"

namespace Plotvane {
namespace {

/// Whether the path or URL ends with ".mp4". URLs with a query string aren't accepted, such as
/// "clip.mp4?id=1".
bool IsMp4(const std::string& path) {
  return std::filesystem::path(path).extension() == ".mp4";
}

}  // namespace

bool EngineVideoBackend::LoadLocal(const std::string& path, bool loop) {
  if (!IsMp4(path)) return OpenTemporaryCopy(path, loop);
  Open(path, loop);
  return true;
}

bool EngineVideoBackend::OpenTemporaryCopy(const std::string& path, bool loop) {
  name = path;  // for log messages, instead of the path of the copy
  const auto bytes = Files::Read(path);
  if (!bytes || bytes->empty()) return false;
  const auto copy = StoreTemporaryClip(dependencies.cacheFolder, *bytes);
  if (!copy) {
    Log::Error("EngineVideoBackend unable to copy video " + path);
    return false;
  }
  Open(*copy, loop);
  return true;
}

bool EngineVideoBackend::LoadUrl(const std::string& url, bool loop) {
  if (!dependencies.http || !IsMp4(url)) return false;
  isReady = false;
  name = url;
  const auto onResponse = [this, loop, weakToken = std::weak_ptr(aliveToken)](const HttpResponse& response) {
    if (!weakToken.expired()) OnDownloaded(response, loop);
  };
  dependencies.http->Send({.url = url}, onResponse);
  return true;
}

void EngineVideoBackend::OnDownloaded(const HttpResponse& response, bool loop) {
  if (!response.Succeeded()) return Fail("can't fetch " + name + ": " + response.error);
  const auto file = StoreTemporaryClip(dependencies.cacheFolder, response.body);
  if (!file) return Fail("can't fetch " + name + ": it can't be stored");
  Open(*file, loop);
}

void EngineVideoBackend::Open(const std::filesystem::path& file, bool loop) {
  isReady = false;
  if (name.empty()) name = file.native();
  clip.emplace(dependencies.output, file, loop);
  clip->SetVolume(volume);
}

void EngineVideoBackend::SetVolume(float value) {
  volume = value;
  if (clip) clip->SetVolume(volume);
}

void EngineVideoBackend::Play() {
  if (clip) clip->Play();
}

void EngineVideoBackend::Pause() {
  if (clip) clip->Pause();
}

void EngineVideoBackend::Stop() {
  if (!clip) return;
  clip->Pause();
  clip->Rewind();
}

/// Advances the video. The backend becomes ready when the first frame is available or the video can't be
/// played.
void EngineVideoBackend::Update(double seconds) {
  if (!clip) return;
  clip->Update(seconds);
  if (isReady || !clip->IsPrepared()) return;
  if (!clip->Error().empty()) return Fail("can't play " + name + ": " + clip->Error());
  texture = clip->Texture();
  isReady = true;
}

void EngineVideoBackend::Fail(const std::string& reason) {
  Log::Error("WaitForPrepare " + reason);
  isReady = true;
}

void EngineVideoBackend::Release() {
  aliveToken.reset();
  clip.reset();
  texture.reset();
}

}  // namespace Plotvane
