#include "platform/graphics/ShaderWarmUp.h"

namespace Plotvane {

void WarmUpShader(Graphics& graphics, const Material& material, const TexturePtr& texture) {
  constexpr int TargetSize = 4;
  Painter(graphics, graphics.AcquireTarget(TargetSize, TargetSize), {}).Fill(material, texture);
}

void WarmUpImageShaders(Graphics& graphics, const TexturePtr& texture) {
  const ShaderPtr shader = graphics.FindShader("Picture");
  // These are the variants that `Painter::DrawTexture` uses. It draws opaque areas without blending. If they
  // aren't tinted, the keyword "UNCHANGED" makes the shader copy the colors of the texture.
  Material opaque(shader, BlendState::Replace());
  WarmUpShader(graphics, opaque, texture);
  opaque.SetKeyword("UNCHANGED");
  WarmUpShader(graphics, opaque, texture);
  WarmUpShader(graphics, Material(shader), texture);
}

}  // namespace Plotvane
