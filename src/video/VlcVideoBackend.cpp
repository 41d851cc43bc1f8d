#include "video/VlcVideoBackend.h"

#include <algorithm>
#include <string_view>
#include <vector>

#include "base/Log.h"

namespace Plotvane {

/// Starts to load a video file with libvlc, a library that plays videos. Returns false if the library isn't
/// installed or can't create a player.
bool VlcVideoBackend::LoadLocal(const std::string& path, bool loop) {
  std::string error;
  vlc = VlcLibrary::Find(error);
  if (!vlc) {
    Log::Warning(error);
    return false;
  }
  if (!CreatePlayer(path, loop)) {
    Release();
    return false;
  }
  SetCallbacks();
  SetVolume(volume);
  // libvlc decodes the first frame only during playback. `Update` then pauses the video.
  vlc->play(player);
  return true;
}

/// Creates a libvlc player for a video file. Returns false if that fails.
bool VlcVideoBackend::CreatePlayer(const std::string& path, bool loop) {
  // Textures start with the bottom row of pixels, so the filter flips the frames.
  std::vector<const char*> options{"--no-xlib", "--no-video-title-show",
                                   "--video-filter=transform{type=vflip}"};
  // VLC can't loop forever. Any large number of repetitions will do.
  if (loop) options.push_back("--input-repeat=65545");
  instance = vlc->create(static_cast<int>(options.size()), options.data());
  if (!instance) return false;
  libvlc_media_t* const media = vlc->mediaNewPath(instance, path.c_str());
  if (!media) return false;
  player = vlc->playerNewFromMedia(media);
  vlc->mediaRelease(media);
  return player != nullptr;
}

/// Makes libvlc write its frames to `decodedFrame` instead of a window.
void VlcVideoBackend::SetCallbacks() {
  const auto lock = [](void* self, void** planes) {
    return static_cast<VlcVideoBackend*>(self)->LockFrame(planes);
  };
  const auto unlock = [](void* self, void*, void* const*) {
    static_cast<VlcVideoBackend*>(self)->UnlockFrame();
  };
  const auto display = [](void*, void*) {};  // `Update` shows the frames
  vlc->setCallbacks(player, lock, unlock, display, this);

  const auto setupFormat = [](void** self, char* chroma, unsigned* width, unsigned* height, unsigned* pitches,
                              unsigned* lines) {
    return static_cast<VlcVideoBackend*>(*self)->SetupFormat(chroma, width, height, pitches, lines);
  };
  const auto cleanUpFormat = [](void*) {};  // `decodedFrame` frees its memory itself
  vlc->setFormatCallbacks(player, setupFormat, cleanUpFormat);
}

void VlcVideoBackend::SetVolume(float value) {
  volume = value;
  if (player) vlc->setVolume(player, static_cast<int>(volume * 100));
}

void VlcVideoBackend::Play() {
  if (player && texture) vlc->play(player);
}

void VlcVideoBackend::Pause() {
  if (player && texture) vlc->pause(player);
}

void VlcVideoBackend::Stop() {
  if (player && texture) vlc->stop(player);
}

/// Called by libvlc when it knows the size of the video. Sets the size and pixel format of the decoded
/// frames. Returns 0 if the video is too large.
unsigned VlcVideoBackend::SetupFormat(char* chroma, unsigned* width, unsigned* height, unsigned* pitches,
                                      unsigned* lines) {
  constexpr unsigned FormatRejected = 0, FormatAccepted = 1;
  // libvlc suggests the size of the decoder's buffers, which can be larger than the video.
  unsigned videoWidth = 0, videoHeight = 0;
  const int sizeError = vlc->getSize(player, 0, &videoWidth, &videoHeight);
  if (sizeError == 0 && videoWidth > 0 && videoHeight > 0) {
    *width = videoWidth;
    *height = videoHeight;
  }
  const auto maxSize = static_cast<unsigned>(graphics.MaximumTextureSize());
  if (*width == 0 || *height == 0 || std::max(*width, *height) > maxSize) return FormatRejected;
  AllocateFrame(static_cast<int>(*width), static_cast<int>(*height));

  constexpr std::string_view Rgb24 = "RV24";
  constexpr unsigned BytesPerPixel = 3;
  std::ranges::copy(Rgb24, chroma);
  *pitches = *width * BytesPerPixel;  // bytes per row
  *lines = *height;
  return FormatAccepted;
}

void VlcVideoBackend::AllocateFrame(int width, int height) {
  frameLock.acquire();
  decodedFrame.width = width;
  decodedFrame.height = height;
  decodedFrame.pixels.resize(ImageBytes(decodedFrame.format, width, height, /*mipLevels=*/1));
  frameLock.release();
}

void* VlcVideoBackend::LockFrame(void** planes) {
  frameLock.acquire();
  *planes = decodedFrame.pixels.data();
  return nullptr;
}

void VlcVideoBackend::UnlockFrame() {
  hasNewFrame = true;
  frameLock.release();
}

/// Shows the frame that libvlc has decoded since the previous update, if any. Pauses the video at its first
/// frame, until `Play` is called.
void VlcVideoBackend::Update(double) {
  if (!hasNewFrame) return;
  frameLock.acquire();
  hasNewFrame = false;
  shownFrame = decodedFrame;
  frameLock.release();
  if (texture) {
    texture->ReplaceImage(shownFrame);
    return;
  }
  texture = graphics.CreateTexture(shownFrame, {.name = "video", .wrap = WrapMode::Clamp});
  if (texture) vlc->pause(player);
}

void VlcVideoBackend::Release() {
  // Release the player first: it writes to the other members until then.
  if (player) vlc->playerRelease(player);
  player = nullptr;
  if (instance) vlc->release(instance);
  instance = nullptr;
  hasNewFrame = false;
  texture.reset();
}

}  // namespace Plotvane
