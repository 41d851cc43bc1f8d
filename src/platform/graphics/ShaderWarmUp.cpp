#include "platform/graphics/ShaderWarmUp.h"

namespace Plotvane {

void WarmUpShader(Graphics& graphics, const Material& material, const TexturePtr& picture) {
  constexpr int side = 4;
  Painter(graphics, graphics.AcquireTarget(side, side), {}).Fill(material, picture);
}

void WarmUpImageShaders(Graphics& graphics, const TexturePtr& picture) {
  const ShaderPtr shader = graphics.FindShader("Picture");
  Material solid(shader, BlendState::Copy());
  WarmUpShader(graphics, solid, picture);
  solid.SetKeyword("UNCHANGED");
  WarmUpShader(graphics, solid, picture);
  WarmUpShader(graphics, Material(shader), picture);
}

}  // namespace Plotvane
