#include "video/NativeVideoPlayer.h"

#include <filesystem>
#include <utility>

#include "base/Log.h"
#include "video/TemporaryClip.h"
#include "video/VideoPlayers.h"

namespace Plotvane {
namespace {

void LogFallback(std::string_view operation, const NativeVideoPlayer::IBackend& backend) {
  Log::Info("NativeVideoPlayer: " + std::string(operation) + " is not implemented by " +
            std::string(backend.TypeName()) + ", using fallback");
}

}  // namespace

NativeVideoPlayer::~NativeVideoPlayer() {
  onLoad = nullptr;
  Release();
}

bool NativeVideoPlayer::Load(const std::string& path, bool loop, std::function<void()> whenLoaded) {
  Release();
  isRepeated = loop;
  if (path.empty()) return false;
  const auto fail = [&] {
    if (whenLoaded) whenLoaded();
    return false;
  };
  const bool isAddress = IsWebAddress(path);
  std::error_code unreadable;
  if (!isAddress && !std::filesystem::exists(path, unreadable)) return fail();
  auto opened = players.CreateBackend();
  if (!(isAddress ? opened->LoadUrl(path, loop) : opened->LoadLocal(path, loop))) {
    if (isAddress) LogFallback("LoadUrl", *opened);
    return fail();
  }
  Begin(std::move(opened), std::move(whenLoaded));
  return true;
}

bool NativeVideoPlayer::LoadData(ByteView bytes, bool loop, std::function<void()> whenLoaded) {
  Release();
  isRepeated = loop;
  if (bytes.data()) {
    auto opened = players.CreateSelectedBackend();
    if (opened->LoadData(bytes, loop)) {
      Begin(std::move(opened), std::move(whenLoaded));
      return true;
    }
    LogFallback("LoadData", *opened);
    opened->Release();
    if (const auto file = StoreTemporaryClip(players.dependencies.cacheFolder, bytes))
      return Load(file->native(), loop, std::move(whenLoaded));
    Log::Error("NativeVideoPlayer unable to copy a video to " + players.dependencies.cacheFolder.native());
  }
  if (whenLoaded) whenLoaded();
  return false;
}

void NativeVideoPlayer::Begin(std::unique_ptr<IBackend> opened, std::function<void()> whenLoaded) {
  backend = std::move(opened);
  ApplyVolume();
  ready = false;
  onLoad = std::move(whenLoaded);
  players.Add(*this);
}

void NativeVideoPlayer::Play() {
  if (playing || !backend) return;
  playing = true;
  if (ready) backend->Play();
}

void NativeVideoPlayer::Pause() {
  if (!playing || !backend) return;
  playing = false;
  if (ready) backend->Pause();
}

void NativeVideoPlayer::Stop() {
  if (!playing || !backend) return;
  playing = false;
  if (ready) backend->Stop();
}

void NativeVideoPlayer::Release() {
  if (!backend) return;
  if (playing) backend->Stop();
  playing = false;
  ready = true;
  texture.reset();
  players.Remove(*this, std::move(backend));
  ReportLoaded();
}

void NativeVideoPlayer::SetVolume(float value) {
  volume = value;
  ApplyVolume();
}

void NativeVideoPlayer::ApplyVolume() {
  if (backend) backend->SetVolume(volume * players.GlobalVolume());
}

void NativeVideoPlayer::ReportLoaded() {
  // Taken out first: it may load the next video.
  if (const auto report = std::exchange(onLoad, nullptr)) report();
}

void NativeVideoPlayer::Update(double seconds) {
  backend->Update(seconds);
  if (ready || !backend->IsReady()) return;
  texture = backend->GetTexture();
  if (texture) {
    ready = true;
    if (playing) backend->Play();
  }
  ReportLoaded();
}

}  // namespace Plotvane
