#include "scene/ShaderLoader.h"

#include <utility>

namespace Plotvane {
namespace {

/// Finds a shader and draws something invisible with it, so that the driver compiles it.
ShaderPtr FindAndWarmUp(Graphics& graphics, const std::string& name, ShaderLoader::WarmUp warmUp) {
  const ShaderPtr shader = graphics.FindShader(name);
  if (shader) warmUp(graphics, shader);
  return shader;
}

}  // namespace

// Loads a shader without delaying the next frames. A worker thread warms it up first, so that the driver
// compiles and caches it there. The warm-up on the main thread is then fast.
void ShaderLoader::Load(const ResourceKey& key, std::function<void()> onLoaded) {
  Graphics& graphics = *media.graphics;
  const std::string& name = key.front();
  if (!graphics.HasShader(name)) return onLoaded();

  const auto compileInBackground = [&graphics, name, warmUp = warmUp] {
    graphics.DrawInSharedContext([&](Graphics& background) { FindAndWarmUp(background, name, warmUp); });
  };
  const auto finishOnMainThread = WrapWithAliveCheck([this, &graphics, name, onLoaded = std::move(onLoaded)] {
    value = FindAndWarmUp(graphics, name, warmUp);
    onLoaded();
  });
  const auto queueFinish = [&media = media, finishOnMainThread] {
    media.QueueMainThreadWork(finishOnMainThread);
  };
  media.workers.Run(compileInBackground, /*onDone=*/queueFinish);
}

}  // namespace Plotvane
