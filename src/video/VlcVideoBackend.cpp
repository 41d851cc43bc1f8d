#include "video/VlcVideoBackend.h"

#include <algorithm>
#include <array>

#include "base/Log.h"

namespace Plotvane {

bool VlcVideoBackend::LoadLocal(const std::string& path, bool loop) {
  std::string problem;
  vlc = VlcLibrary::Find(problem);
  if (!vlc) {
    Log::Warning(problem);
    return false;
  }
  // Pictures arrive with the lowest row first, as textures want them.
  const std::array options{"--no-xlib", "--no-video-title-show", "--video-filter=transform{type=vflip}",
                           "--input-repeat=65545"};
  instance = vlc->create(loop ? 4 : 3, options.data());
  if (!instance) return false;
  if (libvlc_media_t* media = vlc->mediaNewPath(instance, path.c_str())) {
    player = vlc->playerNewFromMedia(media);
    vlc->mediaRelease(media);
  }
  if (!player) {
    Release();
    return false;
  }
  vlc->setCallbacks(
      player,
      [](void* self, void** planes) { return static_cast<VlcVideoBackend*>(self)->LockFrame(planes); },
      [](void* self, void*, void* const*) { static_cast<VlcVideoBackend*>(self)->UnlockFrame(); },
      [](void*, void*) {}, this);
  vlc->setFormatCallbacks(
      player,
      [](void** self, char* chroma, unsigned* width, unsigned* height, unsigned* pitches, unsigned* lines) {
        return static_cast<VlcVideoBackend*>(*self)->SetupFormat(chroma, width, height, pitches, lines);
      },
      [](void*) {});
  SetVolume(volume);
  vlc->play(player);
  return true;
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

unsigned VlcVideoBackend::SetupFormat(char* chroma, unsigned* width, unsigned* height, unsigned* pitches,
                                      unsigned* lines) {
  // What is proposed is the size of the decoder's memory, which can be larger than the picture.
  unsigned realWidth = 0, realHeight = 0;
  if (vlc->getSize(player, 0, &realWidth, &realHeight) == 0 && realWidth > 0 && realHeight > 0) {
    *width = realWidth;
    *height = realHeight;
  }
  const auto longest = static_cast<unsigned>(graphics.MaximumTextureSize());
  if (*width == 0 || *height == 0 || std::max(*width, *height) > longest) return 0;
  frameLock.acquire();
  picture.width = static_cast<int>(*width);
  picture.height = static_cast<int>(*height);
  picture.pixels.resize(ImageBytes(picture.format, picture.width, picture.height, 1));
  frameLock.release();
  std::copy_n("RV24", 4, chroma);
  *pitches = *width * 3;
  *lines = *height;
  return 1;
}

void* VlcVideoBackend::LockFrame(void** planes) {
  frameLock.acquire();
  *planes = picture.pixels.data();
  return nullptr;
}

void VlcVideoBackend::UnlockFrame() {
  frameReady = true;
  frameLock.release();
}

void VlcVideoBackend::Update(double) {
  if (!frameReady) return;
  frameLock.acquire();
  frameReady = false;
  shown = picture;
  frameLock.release();
  if (texture) {
    texture->Update(shown);
    return;
  }
  texture = graphics.CreateTexture(shown, {.name = "video", .wrap = WrapMode::Clamp});
  if (texture) vlc->pause(player);
}

void VlcVideoBackend::Release() {
  // The player first: afterwards nothing is written any more.
  if (player) vlc->playerRelease(player);
  player = nullptr;
  if (instance) vlc->release(instance);
  instance = nullptr;
  frameReady = false;
  texture.reset();
}

}  // namespace Plotvane
