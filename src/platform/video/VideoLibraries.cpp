#include "platform/video/VideoLibraries.h"

#include <map>

#include <dlfcn.h>

namespace Plotvane::Av {
namespace {

std::string LoadAll() {
  const auto fileOf = [](const char* name, int version) {
    return "lib" + std::string(name) + ".so." + std::to_string(version);
  };
  std::map<std::string, void*> libraries;
  for (const auto& [name, version] : {std::pair{"avutil", LIBAVUTIL_VERSION_MAJOR},
                                      {"avcodec", LIBAVCODEC_VERSION_MAJOR},
                                      {"avformat", LIBAVFORMAT_VERSION_MAJOR},
                                      {"swresample", LIBSWRESAMPLE_VERSION_MAJOR},
                                      {"swscale", LIBSWSCALE_VERSION_MAJOR}}) {
    libraries[name] = dlopen(fileOf(name, version).c_str(), RTLD_NOW | RTLD_LOCAL);
    if (!libraries[name]) return dlerror();
  }
  bool isComplete = true;
#define PLOTVANE_FIND(library, function)                                                  \
  function = reinterpret_cast<decltype(function)>(dlsym(libraries[#library], #function)); \
  isComplete = isComplete && function;
  PLOTVANE_VIDEO_LIBRARIES(PLOTVANE_FIND)
#undef PLOTVANE_FIND
  return isComplete ? "" : "the installed video libraries lack something";
}

}  // namespace

const std::string& Load() {
  static const std::string problem = LoadAll();
  return problem;
}

}  // namespace Plotvane::Av
