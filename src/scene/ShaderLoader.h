#pragma once

#include <string>

#include "media/Media.h"
#include "resources/LoadableResource.h"

namespace Plotvane {

/// Loads a shader and warms it up while the state's other resources are loading. Drivers finish compiling a
/// shader only when it is first used, which can take longer than a frame.
class ShaderLoader : public LoadableResource<const Shader> {
 public:
  /// Draws something invisible with the shader, using the same kinds of textures as the state will.
  using WarmUp = void (*)(Graphics&, const ShaderPtr&);
  ShaderLoader(Media& media, WarmUp warmUp) : media(media), warmUp(warmUp) {}

  /// Requests a shader for a state. Once loaded, it is kept for all later states.
  static void Request(const std::string& shader, IResourceRequests& requests, Media& media, WarmUp warmUp) {
    constexpr int Unlimited = 0;
    requests.SetCapacity<ShaderLoader>(Unlimited);
    requests.Request<ShaderLoader>(KeyOf(shader), media, warmUp);
  }
  /// Returns null if there is no such shader or it wasn't requested.
  static ShaderPtr Find(const std::string& shader, IResources& resources) {
    return resources.Get<const Shader>(KeyOf(shader));
  }

  void Load(const KeyParts& keyParts, std::function<void()> onLoaded) override;

 private:
  static KeyParts KeyOf(const std::string& shader) { return {shader, "shader"}; }

  Media& media;
  const WarmUp warmUp;
};

}  // namespace Plotvane
