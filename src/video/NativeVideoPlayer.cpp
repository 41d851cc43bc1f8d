#include "video/NativeVideoPlayer.h"

#include <filesystem>
#include <utility>

#include "base/Log.h"
#include "video/TemporaryClip.h"
#include "video/VideoPlayers.h"

namespace Plotvane {
namespace {

void LogUnsupported(std::string_view operation, const NativeVideoPlayer::IBackend& backend) {
  Log::Info("NativeVideoPlayer: " + std::string(operation) + " is not implemented by " +
            std::string(backend.TypeName()) + ", using fallback");
}

/// Calls `onLoaded`, because callers also expect the call after an error. Returns false.
bool ReportFailedLoad(const std::function<void()>& onLoaded) {
  if (onLoaded) onLoaded();
  return false;
}

}  // namespace

NativeVideoPlayer::~NativeVideoPlayer() {
  loadCallback = nullptr;
  Release();
}

bool NativeVideoPlayer::Load(const std::string& path, bool loop, std::function<void()> onLoaded) {
  Release();
  isLooping = loop;
  if (path.empty()) return false;
  std::unique_ptr<IBackend> newBackend = OpenBackend(path, loop);
  if (!newBackend) return ReportFailedLoad(onLoaded);
  StartLoading(std::move(newBackend), std::move(onLoaded));
  return true;
}

/// Creates a backend and opens a URL or a local file with it. Returns null if that fails.
std::unique_ptr<NativeVideoPlayer::IBackend> NativeVideoPlayer::OpenBackend(const std::string& path,
                                                                            bool loop) {
  if (IsWebAddress(path)) {
    auto newBackend = manager.CreateBackend();
    if (newBackend->LoadUrl(path, loop)) return newBackend;
    LogUnsupported("LoadUrl", *newBackend);
    return nullptr;
  }
  std::error_code error;
  if (!std::filesystem::exists(path, error)) return nullptr;
  auto newBackend = manager.CreateBackend();
  if (newBackend->LoadLocal(path, loop)) return newBackend;
  return nullptr;
}

/// Loads a video from memory, through a temporary file if the backend can only read files. Calls
/// `onLoaded` even if loading fails.
bool NativeVideoPlayer::LoadData(ByteView bytes, bool loop, std::function<void()> onLoaded) {
  Release();
  isLooping = loop;
  if (!bytes.data()) return ReportFailedLoad(onLoaded);
  auto newBackend = manager.CreateSelectedBackend();
  if (newBackend->LoadData(bytes, loop)) {
    StartLoading(std::move(newBackend), std::move(onLoaded));
    return true;
  }
  LogUnsupported("LoadData", *newBackend);
  newBackend->Release();
  return LoadViaTemporaryFile(bytes, loop, std::move(onLoaded));
}

bool NativeVideoPlayer::LoadViaTemporaryFile(ByteView bytes, bool loop, std::function<void()> onLoaded) {
  const std::filesystem::path& folder = manager.dependencies.cacheFolder;
  if (const auto file = StoreTemporaryClip(folder, bytes))
    return Load(file->native(), loop, std::move(onLoaded));
  Log::Error("NativeVideoPlayer unable to copy a video to " + folder.native());
  return ReportFailedLoad(onLoaded);
}

/// Takes over a backend that has begun to load a video. `Update` then waits for the first frame.
void NativeVideoPlayer::StartLoading(std::unique_ptr<IBackend> newBackend, std::function<void()> onLoaded) {
  backend = std::move(newBackend);
  ApplyVolume();
  isWaitingForFirstFrame = true;
  loadCallback = std::move(onLoaded);
  manager.Add(*this);
}

void NativeVideoPlayer::Play() {
  if (isPlayRequested || !backend) return;
  isPlayRequested = true;
  if (!isWaitingForFirstFrame) backend->Play();
}

void NativeVideoPlayer::Pause() {
  if (!isPlayRequested || !backend) return;
  isPlayRequested = false;
  if (!isWaitingForFirstFrame) backend->Pause();
}

void NativeVideoPlayer::Stop() {
  if (!isPlayRequested || !backend) return;
  isPlayRequested = false;
  if (!isWaitingForFirstFrame) backend->Stop();
}

/// Closes the video. Its backend is destroyed some frames later, because its texture may still be used to
/// draw the current frame.
void NativeVideoPlayer::Release() {
  if (!backend) return;
  if (isPlayRequested) backend->Stop();
  isPlayRequested = false;
  isWaitingForFirstFrame = false;
  texture.reset();
  manager.Remove(*this, std::move(backend));
  CallLoadCallback();
}

void NativeVideoPlayer::SetVolume(float value) {
  volume = value;
  ApplyVolume();
}

void NativeVideoPlayer::ApplyVolume() {
  if (backend) backend->SetVolume(volume * manager.GlobalVolume());
}

void NativeVideoPlayer::CallLoadCallback() {
  // Clear the member first: the callback may load the next video, which sets a new callback.
  const auto callback = std::exchange(loadCallback, nullptr);
  if (callback) callback();
}

/// Advances the video. When its first frame is available, or loading has failed, calls the load callback.
void NativeVideoPlayer::Update(double seconds) {
  backend->Update(seconds);
  if (!isWaitingForFirstFrame || !backend->IsReady()) return;
  texture = backend->GetTexture();
  if (texture) {
    isWaitingForFirstFrame = false;
    if (isPlayRequested) backend->Play();
  }
  CallLoadCallback();
}

}  // namespace Plotvane
