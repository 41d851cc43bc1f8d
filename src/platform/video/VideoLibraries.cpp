#include "platform/video/VideoLibraries.h"

#include <map>

#include <dlfcn.h>

namespace Plotvane::Av {
namespace {

std::string FileName(const char* library, int version) {
  return "lib" + std::string(library) + ".so." + std::to_string(version);
}

/// Loads the libraries and resolves all functions. Returns an error message, or an empty string on success.
std::string LoadFunctions() {
  // The headers and the loaded libraries must have the same version.
  constexpr std::pair<const char*, int> LibraryVersions[] = {{"avutil", LIBAVUTIL_VERSION_MAJOR},
                                                             {"avcodec", LIBAVCODEC_VERSION_MAJOR},
                                                             {"avformat", LIBAVFORMAT_VERSION_MAJOR},
                                                             {"swresample", LIBSWRESAMPLE_VERSION_MAJOR},
                                                             {"swscale", LIBSWSCALE_VERSION_MAJOR}};
  std::map<std::string, void*> libraries;
  for (const auto& [name, version] : LibraryVersions) {
    libraries[name] = dlopen(FileName(name, version).c_str(), RTLD_NOW | RTLD_LOCAL);
    if (!libraries[name]) return dlerror();
  }
  bool isComplete = true;
  // Stores the address of a library function in the pointer with the same name. `PLOTVANE_VIDEO_LIBRARIES`
  // applies this macro to each function that the application uses.
#define PLOTVANE_FIND(library, function)                                                  \
  function = reinterpret_cast<decltype(function)>(dlsym(libraries[#library], #function)); \
  isComplete = isComplete && function;
  PLOTVANE_VIDEO_LIBRARIES(PLOTVANE_FIND)
#undef PLOTVANE_FIND
  return isComplete ? "" : "the installed video libraries lack a required function";
}

}  // namespace

const std::string& LoadLibraries() {
  static const std::string error = LoadFunctions();
  return error;
}

}  // namespace Plotvane::Av
