#include "platform/window/PartialSwap.h"

#include <string_view>

#include <SDL.h>
#include <dlfcn.h>

namespace Plotvane {
namespace {

/// Functions of the window system that SDL has loaded: no header or library of it is needed for a few calls.
template <class Function>
Function* Find(const char* name) {
  return reinterpret_cast<Function*>(SDL_GL_GetProcAddress(name));
}

/// X11 has two kinds of drawing contexts. With the other one, the functions that are needed here seem to be
/// there but are empty shells, so its own library is asked.
bool IsOtherKind() {
  void* const library = dlopen("libEGL.so.1", RTLD_NOW | RTLD_NOLOAD);
  if (!library) return false;
  const auto getContext = reinterpret_cast<void* (*)()>(dlsym(library, "eglGetCurrentContext"));
  const bool isCurrent = getContext && getContext();
  dlclose(library);
  return isCurrent;
}

}  // namespace

PartialSwap PartialSwap::OfCurrentWindow() {
  const char* const driver = SDL_GetCurrentVideoDriver();
  if (!driver || std::string_view(driver) != "x11" || IsOtherKind()) return {};
  const auto getDisplay = Find<void*()>("glXGetCurrentDisplay");
  const auto getWindow = Find<unsigned long()>("glXGetCurrentDrawable");
  const auto listExtensions = Find<const char*(void*, int)>("glXQueryExtensionsString");
  if (!getDisplay || !getWindow || !listExtensions) return {};

  PartialSwap swap;
  swap.display = getDisplay();
  swap.window = getWindow();
  const char* const list = listExtensions(swap.display, 0);
  const std::string_view extensions = list ? list : "";
  const auto has = [&](std::string_view name) { return extensions.find(name) != extensions.npos; };
  if (!has("GLX_MESA_copy_sub_buffer") || !has("GLX_MESA_query_renderer")) return {};
  constexpr int isAccelerated = 0x8186;
  unsigned answer = 1;
  const auto ask = Find<int(int, unsigned*)>("glXQueryCurrentRendererIntegerMESA");
  if (ask && ask(isAccelerated, &answer) && answer == 0) swap.copy = Find<Copy>("glXCopySubBufferMESA");
  return swap;
}

void PartialSwap::Show(std::span<const Rect> places) const {
  for (const Rect& place : places) {
    copy(display, window, static_cast<int>(place.x), static_cast<int>(place.y), static_cast<int>(place.width),
         static_cast<int>(place.height));
  }
}

}  // namespace Plotvane
