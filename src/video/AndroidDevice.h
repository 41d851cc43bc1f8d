#pragma once

#include <memory>
#include <string>
#include <variant>
#include <vector>

#include "base/Codecs.h"

namespace Plotvane {

/// What goes into and comes out of a Java method.
using JavaValue = std::variant<std::monostate, bool, int, std::string, Bytes>;

/// An object on the Java side, which lives as long as somebody here refers to it. Java's exceptions arrive as
/// `std::exception`s. Any thread may call.
class JavaObject {
 public:
  virtual ~JavaObject() = default;
  virtual JavaValue Call(const std::string& method, const std::vector<JavaValue>& arguments = {}) = 0;
};

/// What the Android video player needs from the device that the program runs on. Only the program for that
/// device has one.
class AndroidDevice {
 public:
  using RenderEventCallback = void (*)(int eventId);

  virtual ~AndroidDevice() = default;

  virtual std::shared_ptr<JavaObject> Construct(const std::string& className) = 0;
  virtual JavaValue CallStatic(const std::string& className, const std::string& method) = 0;

  /// Runs the callback on the thread that draws, in the order of the calls, with the graphics context
  /// current.
  virtual void IssueRenderEvent(RenderEventCallback callback, int eventId) = 0;

  /// The library "nativevideoplayerblit", which copies one GL texture into another. Used on the thread that
  /// draws.
  struct BlitLibrary {
    void* (*NativeVideoPlayerBlit_Create)();
    /// The name of a new texture of that size, into which `sourceTexture` is copied.
    int (*NativeVideoPlayerBlit_Initialize)(void* blit, int width, int height, int sourceTexture);
    void (*NativeVideoPlayerBlit_Update)(void* blit);
    /// Frees that texture too.
    void (*NativeVideoPlayerBlit_Destroy)(void* blit);
  };
  virtual const BlitLibrary& Blit() = 0;
};

}  // namespace Plotvane
