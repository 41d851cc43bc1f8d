/*
 * Opens libvlc at run time and fills a table of function pointers from it. The outcome, table or
 * error text, is stored once and shared by all callers of `Find`, which hands out the table only
 * if every lookup succeeded.
 */
#include "video/VlcLibrary.h"

#include <dlfcn.h>

namespace Plotvane {
namespace {

struct LoadResult {
  VlcLibrary library{};
  /// Empty if the library has been loaded.
  std::string error;
};

/// Loads libvlc, a library that plays videos, and finds the functions that the application needs.
LoadResult LoadLibrary() {
  LoadResult result;
  // `RTLD_NOW` makes unresolved symbols fail here instead of during a later call.
  void* handle = dlopen("libvlc.so.5", RTLD_NOW | RTLD_LOCAL);
  if (!handle) {
    result.error = std::string("NativeVideoPlayer_VLC Library not found: ") + dlerror();
    return result;
  }
  // `Function` is deduced from the table's field, so the cast follows the signature declared
  // there; `dlsym` can't check it.
  const auto resolve = [&]<class Function>(const char* name, Function& function) {
    function = reinterpret_cast<Function>(dlsym(handle, name));
    // Keeps the first failure: if `play` and `stop` are both missing, the message concerns `play`.
    const bool isFirstError = !function && result.error.empty();
    if (!isFirstError) return;
    result.error =
        std::string("NativeVideoPlayer_VLC: required function not found in NativeVideoPlayer library: ") +
        dlerror();
  };
  VlcLibrary& library = result.library;
  resolve("libvlc_new", library.create);
  resolve("libvlc_release", library.release);
  resolve("libvlc_media_new_path", library.mediaNewPath);
  resolve("libvlc_media_release", library.mediaRelease);
  resolve("libvlc_media_player_new_from_media", library.playerNewFromMedia);
  resolve("libvlc_media_player_release", library.playerRelease);
  resolve("libvlc_media_player_play", library.play);
  resolve("libvlc_media_player_pause", library.pause);
  resolve("libvlc_media_player_stop", library.stop);
  resolve("libvlc_audio_set_volume", library.setVolume);
  resolve("libvlc_video_get_size", library.getSize);
  resolve("libvlc_video_set_callbacks", library.setCallbacks);
  resolve("libvlc_video_set_format_callbacks", library.setFormatCallbacks);
  return result;
}

}  // namespace

const VlcLibrary* VlcLibrary::Find(std::string& error) {
  // Initialized once, even with concurrent callers. A failure is kept too, so later calls don't
  // retry.
  static const LoadResult result = LoadLibrary();
  error = result.error;
  return error.empty() ? &result.library : nullptr;
}

}  // namespace Plotvane
