#pragma once

#include "platform/graphics/Graphics.h"

namespace Plotvane {

/// Draws once with the material and the texture, invisibly. Drivers finish compiling a shader only when it's
/// first used with a certain type of texture, which can take longer than a frame. Call this as soon as a
/// texture is loaded, while other files are still loading.
void WarmUpShader(Graphics& graphics, const Material& material, const TexturePtr& texture);

/// Warms up the shader variants that draw most images of a scene: those for opaque areas and the one for
/// translucent areas.
void WarmUpImageShaders(Graphics& graphics, const TexturePtr& texture);

}  // namespace Plotvane
