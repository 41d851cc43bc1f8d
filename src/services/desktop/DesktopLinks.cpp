#include "services/desktop/DesktopLinks.h"

#include <algorithm>

#include <SDL.h>

#include "base/Log.h"
#include "base/Utf.h"

namespace Plotvane {
namespace {

constexpr std::string_view Schemes[] = {"http:", "https:", "mailto:"};

}  // namespace

bool DesktopLinks::Open(const std::string& link) {
  const std::string scheme = ToLower(link.substr(0, link.find(':') + 1));
  const bool isPlain = std::ranges::none_of(link, [](unsigned char c) { return c <= ' ' || c == 0x7f; });
  if (!isPlain || std::ranges::find(Schemes, scheme) == std::end(Schemes)) {
    Log::Warning("No link that may be opened: it begins with \"" + scheme.substr(0, 20) + "\"");
    return false;
  }
  if (SDL_OpenURL(link.c_str()) == 0) return true;
  Log::Warning(std::string("No link can be opened: ") + SDL_GetError());
  return false;
}

}  // namespace Plotvane
