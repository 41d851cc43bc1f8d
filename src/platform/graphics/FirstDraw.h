#pragma once

#include "platform/graphics/Graphics.h"

namespace Plotvane {

/// Drivers finish a shader only when it first meets a kind of picture, which can take longer than a frame.
/// Whoever loads a picture has it drawn once where nobody sees it, while other files are still on their way.
void DrawUnseen(Graphics& graphics, const Material& material, const TexturePtr& picture);

/// A picture of the scene, in the ways in which most are drawn: where it hides what lies behind it, and where
/// it lets that through.
void DrawPictureUnseen(Graphics& graphics, const TexturePtr& picture);

}  // namespace Plotvane
