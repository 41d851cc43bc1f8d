#pragma once

#include <string>

#include "media/Media.h"
#include "resources/LoadableResource.h"

namespace Plotvane {

/// Loads a shader and warms it up while the other resources of a story state are loading. Drivers finish
/// compiling a shader only when it is first used, which can take longer than a frame.
class ShaderLoader : public LoadableResource<const Shader> {
 public:
  /// Draws something invisible with the shader, so that the driver compiles it in advance. Must use the same
  /// kinds of textures as the real drawing.
  using WarmUp = void (*)(Graphics&, const ShaderPtr&);
  ShaderLoader(Media& media, WarmUp warmUp) : media(media), warmUp(warmUp) {}

  /// Requests a shader for a state. Once loaded, it is kept for all later states.
  static void Request(const std::string& shaderName, IResourceRequests& requests, Media& media,
                      WarmUp warmUp) {
    constexpr int Unlimited = 0;
    requests.SetCapacity<ShaderLoader>(Unlimited);
    requests.Request<ShaderLoader>(KeyOf(shaderName), media, warmUp);
  }
  /// Returns null if there is no such shader or it wasn't requested.
  static ShaderPtr Find(const std::string& shaderName, IResources& resources) {
    return resources.Get<const Shader>(KeyOf(shaderName));
  }

  void Load(const ResourceKey& key, std::function<void()> onLoaded) override;

 private:
  static ResourceKey KeyOf(const std::string& shaderName) { return {shaderName, "shader"}; }

  Media& media;
  const WarmUp warmUp;
};

}  // namespace Plotvane
