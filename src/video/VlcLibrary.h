#pragma once

#include <string>

struct libvlc_instance_t;
struct libvlc_media_t;
struct libvlc_media_player_t;

namespace Plotvane {

/// The functions of libvlc that the application uses. The library is loaded at run time, so that the
/// application also starts on systems without it.
struct VlcLibrary {
  /// Loads the library on the first call. If the library or one of its functions is missing, returns null and
  /// sets `error` to a message for the log.
  static const VlcLibrary* Find(std::string& error);

  using LockCallback = void* (*)(void* opaque, void** planes);
  using UnlockCallback = void (*)(void* opaque, void* picture, void* const* planes);
  using DisplayCallback = void (*)(void* opaque, void* picture);
  using FormatCallback = unsigned (*)(void** opaque, char* chroma, unsigned* width, unsigned* height,
                                      unsigned* pitches, unsigned* lines);
  using CleanupCallback = void (*)(void* opaque);

  libvlc_instance_t* (*create)(int count, const char* const* options);
  void (*release)(libvlc_instance_t*);
  libvlc_media_t* (*mediaNewPath)(libvlc_instance_t*, const char* path);
  void (*mediaRelease)(libvlc_media_t*);
  libvlc_media_player_t* (*playerNewFromMedia)(libvlc_media_t*);
  void (*playerRelease)(libvlc_media_player_t*);
  int (*play)(libvlc_media_player_t*);
  void (*pause)(libvlc_media_player_t*);
  void (*stop)(libvlc_media_player_t*);
  int (*setVolume)(libvlc_media_player_t*, int volume);
  int (*getSize)(libvlc_media_player_t*, unsigned number, unsigned* width, unsigned* height);
  void (*setCallbacks)(libvlc_media_player_t*, LockCallback, UnlockCallback, DisplayCallback, void* opaque);
  void (*setFormatCallbacks)(libvlc_media_player_t*, FormatCallback, CleanupCallback);
};

}  // namespace Plotvane
