#include "scene/ShaderLoader.h"

#include <utility>

namespace Plotvane {

// Drivers compile a shader when it is first used. That happens on a worker thread here. The same steps follow
// on the main thread, where they are fast: the driver has the result in its cache.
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
