#include "video/VlcLibrary.h"

#include <dlfcn.h>

namespace Plotvane {
namespace {

struct Loading {
  VlcLibrary library{};
  std::string problem;

  Loading() {
    void* handle = dlopen("libvlc.so.5", RTLD_NOW | RTLD_LOCAL);
    if (!handle) {
      problem = std::string("NativeVideoPlayer_VLC Library not found: ") + dlerror();
      return;
    }
    const auto find = [&]<class Function>(const char* name, Function& function) {
      function = reinterpret_cast<Function>(dlsym(handle, name));
      if (!function && problem.empty())
        problem =
            std::string("NativeVideoPlayer_VLC: required function not found in NativeVideoPlayer library: ") +
            dlerror();
    };
    find("libvlc_new", library.create);
    find("libvlc_release", library.release);
    find("libvlc_media_new_path", library.mediaNewPath);
    find("libvlc_media_release", library.mediaRelease);
    find("libvlc_media_player_new_from_media", library.playerNewFromMedia);
    find("libvlc_media_player_release", library.playerRelease);
    find("libvlc_media_player_play", library.play);
    find("libvlc_media_player_pause", library.pause);
    find("libvlc_media_player_stop", library.stop);
    find("libvlc_audio_set_volume", library.setVolume);
    find("libvlc_video_get_size", library.getSize);
    find("libvlc_video_set_callbacks", library.setCallbacks);
    find("libvlc_video_set_format_callbacks", library.setFormatCallbacks);
  }
};

}  // namespace

const VlcLibrary* VlcLibrary::Find(std::string& problem) {
  static const Loading loading;
  problem = loading.problem;
  return problem.empty() ? &loading.library : nullptr;
}

}  // namespace Plotvane
