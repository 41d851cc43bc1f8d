#include "platform/graphics/FirstDraw.h"

namespace Plotvane {

void DrawUnseen(Graphics& graphics, const Material& material, const TexturePtr& picture) {
  constexpr int side = 4;
  Painter(graphics, graphics.TakeTarget(side, side), {}).Fill(material, picture);
}

}  // namespace Plotvane
