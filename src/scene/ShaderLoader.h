#pragma once

#include <string>

#include "media/Media.h"
#include "resources/LoadableResource.h"

namespace Plotvane {

/// A shader that can be drawn with at once. Drivers finish one only when it first meets a kind of picture,
/// which can take longer than a frame: that is over before the state begins that needs it.
class ShaderLoader : public LoadableResource<const Shader> {
 public:
  /// Draws with the shader as the state will, where nobody sees it.
  using Draw = void (*)(Graphics&, const ShaderPtr&);
  ShaderLoader(Media& media, Draw draw) : media(media), draw(draw) {}

  static void Request(const std::string& shader, IResourceRequests& requests, Media& media, Draw draw) {
    requests.SetCapacity<ShaderLoader>(0);
    requests.Request<ShaderLoader>(KeyOf(shader), media, draw);
  }
  /// Null when there is none. What was found once stays ready for all states to come.
  static ShaderPtr Find(const std::string& shader, IResources& resources) {
    return resources.Get<const Shader>(KeyOf(shader));
  }

  void Load(const KeyParts& keyParts, std::function<void()> onLoaded) override;

 private:
  static KeyParts KeyOf(const std::string& shader) { return {shader, "shader"}; }

  Media& media;
  const Draw draw;
};

}  // namespace Plotvane
