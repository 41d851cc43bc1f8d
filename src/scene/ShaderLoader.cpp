#include "scene/ShaderLoader.h"

#include <utility>

namespace Plotvane {
namespace {

/// Finds a shader and uses it once, so that the driver compiles it.
ShaderPtr FindAndWarmUp(Graphics& graphics, const std::string& name, ShaderLoader::WarmUp warmUp) {
  const ShaderPtr shader = graphics.FindShader(name);
  if (shader) warmUp(graphics, shader);
  return shader;
}

}  // namespace

// Compiling the shader on the main thread would delay the next frames. A worker thread therefore compiles it
// first. Repeating this on the main thread is fast, because the driver has cached the result.
void ShaderLoader::Load(const KeyParts& keyParts, std::function<void()> onLoaded) {
  Graphics& graphics = *media.graphics;
  const std::string& name = keyParts.front();
  if (!graphics.HasShader(name)) return onLoaded();

  const auto compileInBackground = [&graphics, name, warmUp = warmUp] {
    graphics.DrawInBackground([&](Graphics& background) { FindAndWarmUp(background, name, warmUp); });
  };
  const auto finish = IfAlive([this, &graphics, name, onLoaded = std::move(onLoaded)] {
    value = FindAndWarmUp(graphics, name, warmUp);
    onLoaded();
  });
  media.workers.Run(compileInBackground, [&media = media, finish] { media.QueueMainThreadWork(finish); });
}

}  // namespace Plotvane
