#include "platform/graphics/FirstDraw.h"

namespace Plotvane {

void DrawUnseen(Graphics& graphics, const Material& material, const TexturePtr& picture) {
  constexpr int side = 4;
  Painter(graphics, graphics.TakeTarget(side, side), {}).Fill(material, picture);
}

void DrawPictureUnseen(Graphics& graphics, const TexturePtr& picture) {
  const ShaderPtr shader = graphics.FindShader("Picture");
  Material solid(shader, BlendState::Copy());
  DrawUnseen(graphics, solid, picture);
  solid.SetKeyword("UNCHANGED");
  DrawUnseen(graphics, solid, picture);
  DrawUnseen(graphics, Material(shader), picture);
}

}  // namespace Plotvane
