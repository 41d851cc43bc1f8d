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

/// The copy of the device's picture that can be drawn. Made, filled and freed by the thread that draws.
struct AndroidVideoBackend::Picture {
  const std::shared_ptr<JavaObject> javaPlayer;
  const AndroidDevice::BlitLibrary& blits;
  const int width, height;
  /// The name of the texture; 0 until it is made.
  std::atomic<int> texture = 0;
  void* blit = nullptr;

  void Create() {
    int source = 0;
    try {
      source = std::get<int>(javaPlayer->Call("createGLESTexture"));
    } catch (const std::exception&) {
    }
    blit = blits.NativeVideoPlayerBlit_Create();
    texture = blits.NativeVideoPlayerBlit_Initialize(blit, width, height, source);
  }

  void Update() {
    try {
      if (std::get<bool>(javaPlayer->Call("updateGLES"))) blits.NativeVideoPlayerBlit_Update(blit);
    } catch (const std::exception&) {
      // The last picture stays.
    }
  }

  void Destroy() {
    blits.NativeVideoPlayerBlit_Destroy(blit);
    try {
      javaPlayer->Call("releaseSurface");
    } catch (const std::exception&) {
    }
  }

  // The thread that draws gets nothing but a number: under it the picture is found.
  using Registry = std::map<int, std::shared_ptr<Picture>>;
  static inline Registry registry;
  static inline std::mutex registryLock;
  static inline int nextEventId = 0;

  static int Register(std::shared_ptr<Picture> picture) {
    std::lock_guard lock(registryLock);
    registry.emplace(nextEventId, std::move(picture));
    return nextEventId++;
  }
  static std::shared_ptr<Picture> Find(int id) {
    std::lock_guard lock(registryLock);
    const auto found = registry.find(id);
    return found == registry.end() ? nullptr : found->second;
  }
  static void OnRenderCreate(int id) {
    if (const auto picture = Find(id)) picture->Create();
  }
  static void OnRenderUpdate(int id) {
    if (const auto picture = Find(id)) picture->Update();
  }
  static void OnRenderDestroy(int id) {
    const auto picture = Find(id);
    if (!picture) return;
    picture->Destroy();
    std::lock_guard lock(registryLock);
    registry.erase(id);
  }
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

bool AndroidVideoBackend::Open(const char* method, JavaValue video, bool loop) {
  std::shared_ptr<JavaObject> opened;
  try {
    opened = device.Construct(JavaClassName);
  } catch (const std::exception& failure) {
    Log::Error(std::string("Unable to create android video: ") + failure.what());
    return false;
  }
  try {
    if (!std::get<bool>(opened->Call(method, {std::move(video), loop}))) return false;
  } catch (const std::exception& failure) {
    Log::Error(std::string("unable to load android video ") + failure.what());
    return false;
  }
  javaPlayer = std::move(opened);
  return true;
}

void AndroidVideoBackend::Control(const char* method) {
  if (!javaPlayer) return;
  try {
    javaPlayer->Call(method);
  } catch (const std::exception& failure) {
    Log::Error("unable to " + std::string(method) + " on android: " + failure.what());
  }
}

void AndroidVideoBackend::Update(double) {
  if (!javaPlayer) return;
  if (!picture) return RequestPicture();
  if (!texture && picture->texture >= 1)
    texture = graphics.WrapTexture(static_cast<unsigned>(picture->texture), picture->width, picture->height);
  device.IssueRenderEvent(&Picture::OnRenderUpdate, eventId);
}

void AndroidVideoBackend::RequestPicture() {
  try {
    if (!javaReady) javaReady = std::get<bool>(javaPlayer->Call("isReady"));
  } catch (const std::exception&) {
  }
  if (!javaReady) return;
  try {
    const int width = std::get<int>(javaPlayer->Call("getVideoWidth"));
    const int height = std::get<int>(javaPlayer->Call("getVideoHeight"));
    if (width < 1 || height < 1) return;
    picture.reset(new Picture{javaPlayer, device.Blit(), width, height});
    eventId = Picture::Register(picture);
    device.IssueRenderEvent(&Picture::OnRenderCreate, eventId);
    Log::Info("Called to create Blit");
  } catch (const std::exception& failure) {
    Log::Error(std::string("NativeVideoPlayer.Update ") + failure.what());
  }
}

void AndroidVideoBackend::Release() {
  if (javaPlayer) {
    try {
      javaPlayer->Call("releaseVideo");
    } catch (const std::exception& failure) {
      Log::Error(std::string("unable to release android video ") + failure.what());
    }
    javaPlayer.reset();
  }
  texture.reset();
  if (picture) device.IssueRenderEvent(&Picture::OnRenderDestroy, eventId);
  picture.reset();
}

}  // namespace Plotvane
