#pragma once

#include <memory>
#include <string>
#include <variant>
#include <vector>

#include "base/Codecs.h"

namespace Plotvane {

/// An argument or result of a Java method. `std::monostate` is the result of a void method.
using JavaValue = std::variant<std::monostate, bool, int, std::string, Bytes>;

/// A reference that keeps a Java object alive. Can be used on any thread.
class JavaObject {
 public:
  virtual ~JavaObject() = default;
  /// Calls a method of the object. If the method throws a Java exception, throws a `std::exception`.
  virtual JavaValue Call(const std::string& method, const std::vector<JavaValue>& arguments = {}) = 0;
};

/// Gives `AndroidVideoBackend` access to the Android device. Only the Android version of the application
/// implements it.
class AndroidDevice {
 public:
  using RenderEventCallback = void (*)(int argument);

  virtual ~AndroidDevice() = default;

  // `Construct` and `CallStatic` throw a `std::exception` if Java throws an exception.
  virtual std::shared_ptr<JavaObject> Construct(const std::string& className) = 0;
  virtual JavaValue CallStatic(const std::string& className, const std::string& method) = 0;

  /// Calls `callback` with `argument` on the render thread, where it can use OpenGL ES. Callbacks run in the
  /// order of these calls.
  virtual void RunOnRenderThread(RenderEventCallback callback, int argument) = 0;

  /// The functions of the library "nativevideoplayerblit", which copies one GL texture into another. They
  /// must be called on the render thread.
  struct BlitFunctions {
    void* (*NativeVideoPlayerBlit_Create)();
    /// Creates a texture of the given size, into which `NativeVideoPlayerBlit_Update` copies `sourceTexture`.
    /// Returns its GL name.
    int (*NativeVideoPlayerBlit_Initialize)(void* blit, int width, int height, int sourceTexture);
    /// Copies `sourceTexture` into the texture that `NativeVideoPlayerBlit_Initialize` has created.
    void (*NativeVideoPlayerBlit_Update)(void* blit);
    /// Destroys `blit` and its texture.
    void (*NativeVideoPlayerBlit_Destroy)(void* blit);
  };
  virtual const BlitFunctions& GetBlitFunctions() = 0;
};

}  // namespace Plotvane
