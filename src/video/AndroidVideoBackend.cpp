#include "video/AndroidVideoBackend.h"

#include <atomic>
#include <exception>
#include <map>
#include <mutex>

#include "base/Log.h"

namespace Plotvane {
namespace {

constexpr const char* JavaClassName = "com.Quorin.nativevideoplayer.NativeVideoPlayer";

}  // namespace

/// The GL texture into which the frames of the video are copied. Only the render thread can create, update
/// and destroy it. The main thread requests that with `RunOnRenderThread`, whose argument identifies the
/// texture.
class AndroidVideoBackend::FrameTexture {
 public:
  FrameTexture(std::shared_ptr<JavaObject> javaPlayer, const AndroidDevice::BlitFunctions& blitFunctions,
               int width, int height)
      : width(width), height(height), javaPlayer(std::move(javaPlayer)), blitFunctions(blitFunctions) {}

  const int width, height;
  /// The texture's GL name; 0 until the render thread has created the texture.
  std::atomic<int> glName = 0;

  /// Registers a texture and returns its id, which is passed to the callbacks on the render thread.
  static int Register(std::shared_ptr<FrameTexture> texture) {
    std::lock_guard lock(registryMutex);
    registry.emplace(nextId, std::move(texture));
    return nextId++;
  }

  // Callbacks for `RunOnRenderThread`.
  static void OnRenderCreate(int textureId) {
    if (const auto texture = Find(textureId)) texture->Create();
  }
  static void OnRenderUpdate(int textureId) {
    if (const auto texture = Find(textureId)) texture->Update();
  }
  static void OnRenderDestroy(int textureId) {
    const auto texture = Find(textureId);
    if (!texture) return;
    texture->Destroy();
    std::lock_guard lock(registryMutex);
    registry.erase(textureId);
  }

 private:
  void Create() {
    int sourceTexture = 0;
    try {
      sourceTexture = std::get<int>(javaPlayer->Call("createGLESTexture"));
    } catch (const std::exception&) {
      // Create the texture even without a source, because loading ends only when the texture exists.
    }
    blit = blitFunctions.NativeVideoPlayerBlit_Create();
    glName = blitFunctions.NativeVideoPlayerBlit_Initialize(blit, width, height, sourceTexture);
  }

  void Update() {
    try {
      const bool hasNewFrame = std::get<bool>(javaPlayer->Call("updateGLES"));
      if (hasNewFrame) blitFunctions.NativeVideoPlayerBlit_Update(blit);
    } catch (const std::exception&) {
      // Ignore the error: the texture keeps the previous frame.
    }
  }

  void Destroy() {
    blitFunctions.NativeVideoPlayerBlit_Destroy(blit);
    try {
      javaPlayer->Call("releaseSurface");
    } catch (const std::exception&) {
      // Ignore the error: the video has already ended.
    }
  }

  /// Returns null if the texture was destroyed.
  static std::shared_ptr<FrameTexture> Find(int textureId) {
    std::lock_guard lock(registryMutex);
    const auto found = registry.find(textureId);
    return found == registry.end() ? nullptr : found->second;
  }

  const std::shared_ptr<JavaObject> javaPlayer;
  const AndroidDevice::BlitFunctions& blitFunctions;
  void* blit = nullptr;

  /// All textures by their id.
  static inline std::map<int, std::shared_ptr<FrameTexture>> registry;
  static inline std::mutex registryMutex;
  static inline int nextId = 0;
};

bool AndroidVideoBackend::IsAvailable(AndroidDevice* device) {
  try {
    return device && std::get<bool>(device->CallStatic(JavaClassName, "isAvailable"));
  } catch (const std::exception&) {
    return false;
  }
}

bool AndroidVideoBackend::LoadLocal(const std::string& path, bool loop) {
  return Open("videoWithPath", path, loop);
}

bool AndroidVideoBackend::LoadData(ByteView bytes, bool loop) {
  return Open("videoWithData", Bytes(bytes.begin(), bytes.end()), loop);
}

/// Creates a Java player, and calls its method `javaMethod` to load the video. Returns false if that fails.
bool AndroidVideoBackend::Open(const char* javaMethod, JavaValue pathOrData, bool loop) {
  std::shared_ptr<JavaObject> newPlayer;
  try {
    newPlayer = device.Construct(JavaClassName);
  } catch (const std::exception& error) {
    Log::Error(std::string("Unable to create android video: ") + error.what());
    return false;
  }
  try {
    const bool isLoaded = std::get<bool>(newPlayer->Call(javaMethod, {std::move(pathOrData), loop}));
    if (!isLoaded) return false;
  } catch (const std::exception& error) {
    Log::Error(std::string("unable to load android video ") + error.what());
    return false;
  }
  javaPlayer = std::move(newPlayer);
  return true;
}

void AndroidVideoBackend::CallPlayer(const char* method) {
  if (!javaPlayer) return;
  try {
    javaPlayer->Call(method);
  } catch (const std::exception& error) {
    Log::Error("unable to " + std::string(method) + " on android: " + error.what());
  }
}

/// Called once per frame. When the player is ready, creates the texture that shows the video. In later
/// frames, asks the render thread to copy the current frame of the video to the texture.
void AndroidVideoBackend::Update(double) {
  if (!javaPlayer) return;
  if (frameTexture) return UpdateFrameTexture();
  try {
    if (IsPlayerReady()) CreateFrameTexture();
  } catch (const std::exception& error) {
    Log::Error(std::string("NativeVideoPlayer.Update ") + error.what());
  }
}

void AndroidVideoBackend::UpdateFrameTexture() {
  if (!texture) WrapGlTexture();
  // `CreateFrameTexture` has queued a callback that creates the GL texture. Callbacks run in order, so the
  // texture exists when this one runs.
  device.RunOnRenderThread(&FrameTexture::OnRenderUpdate, textureId);
}

void AndroidVideoBackend::WrapGlTexture() {
  const int glName = frameTexture->glName;
  const bool isCreated = glName >= 1;
  if (!isCreated) return;
  texture = graphics.WrapTexture(static_cast<unsigned>(glName), frameTexture->width, frameTexture->height);
}

bool AndroidVideoBackend::IsPlayerReady() {
  if (isPlayerReady) return true;
  try {
    isPlayerReady = std::get<bool>(javaPlayer->Call("isReady"));
  } catch (const std::exception&) {
    // The call has failed: treat the player as not ready. `Update` checks again in the next frame.
  }
  return isPlayerReady;
}

void AndroidVideoBackend::CreateFrameTexture() {
  const int width = std::get<int>(javaPlayer->Call("getVideoWidth"));
  const int height = std::get<int>(javaPlayer->Call("getVideoHeight"));
  const bool isSizeKnown = width > 0 && height > 0;
  if (!isSizeKnown) return;
  frameTexture = std::make_shared<FrameTexture>(javaPlayer, device.GetBlitFunctions(), width, height);
  textureId = FrameTexture::Register(frameTexture);
  device.RunOnRenderThread(&FrameTexture::OnRenderCreate, textureId);
  // A "blit" copies the frames of the video to the texture.
  Log::Info("Called to create Blit");
}

void AndroidVideoBackend::Release() {
  ReleaseJavaPlayer();
  texture.reset();
  if (!frameTexture) return;
  // Only the render thread can destroy the GL texture. The registry keeps the `FrameTexture` until that has
  // happened.
  device.RunOnRenderThread(&FrameTexture::OnRenderDestroy, textureId);
  frameTexture.reset();
}

void AndroidVideoBackend::ReleaseJavaPlayer() {
  if (!javaPlayer) return;
  try {
    javaPlayer->Call("releaseVideo");
  } catch (const std::exception& error) {
    Log::Error(std::string("unable to release android video ") + error.what());
  }
  javaPlayer.reset();
}

}  // namespace Plotvane
