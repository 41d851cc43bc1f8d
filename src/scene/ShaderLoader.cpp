#include "scene/ShaderLoader.h"

#include <utility>

namespace Plotvane {

void ShaderLoader::Load(const KeyParts& keyParts, std::function<void()> onLoaded) {
  Graphics& graphics = *media.graphics;
  const std::string& name = keyParts.front();
  if (!graphics.HasShader(name)) return onLoaded();
  const auto drawOnce = [name, draw = draw](Graphics& device) {
    const ShaderPtr shader = device.FindShader(name);
    if (shader) draw(device, shader);
    return shader;
  };
  const auto finish = IfAlive([this, &graphics, drawOnce, onLoaded = std::move(onLoaded)] {
    value = drawOnce(graphics);
    onLoaded();
  });
  // What the driver has made beside the main thread it finds again there.
  media.workers.Run([&graphics, drawOnce] { graphics.DrawInBackground(drawOnce); },
                    [&media = media, finish] { media.QueueMainThreadWork(finish); });
}

}  // namespace Plotvane
