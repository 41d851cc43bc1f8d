#include "scene/ShaderLoader.h"

#include <utility>

namespace Plotvane {

// Drivers compile a shader when it is first used. To keep the main thread responsive, a worker thread uses it
// first. Repeating this on the main thread is fast, because the driver has cached the result.
void ShaderLoader::Load(const KeyParts& keyParts, std::function<void()> onLoaded) {
  Graphics& graphics = *media.graphics;
  const std::string& name = keyParts.front();
  if (!graphics.HasShader(name)) return onLoaded();

  const auto findAndWarmUp = [name, warmUp = warmUp](Graphics& device) {
    const ShaderPtr shader = device.FindShader(name);
    if (shader) warmUp(device, shader);
    return shader;
  };
  const auto finish = IfAlive([this, &graphics, findAndWarmUp, onLoaded = std::move(onLoaded)] {
    value = findAndWarmUp(graphics);
    onLoaded();
  });
  media.workers.Run([&graphics, findAndWarmUp] { graphics.DrawInBackground(findAndWarmUp); },
                    [&media = media, finish] { media.QueueMainThreadWork(finish); });
}

}  // namespace Plotvane
