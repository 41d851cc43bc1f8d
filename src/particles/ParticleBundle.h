#pragma once

#include <string_view>
#include <vector>

#include "particles/AtlasData.h"
#include "particles/BundleData.h"
#include "platform/graphics/Texture.h"

namespace Plotvane::Particles {

/// An image that a particle shows: its area in the atlas, its size, and its position relative to the
/// particle.
struct SpriteComponent {
  /// The rectangle in which the image is drawn, relative to the particle's position.
  Vec2 halfSize, center;
  /// The area of the image in the atlas, in pixels from the lower left corner.
  Rect atlasArea;
  /// Whether the image is stored in the atlas rotated clockwise by 90 degrees.
  bool isRotated = false;
};

/// An emitter from a bundle, together with the images of its particles.
struct LoadedEmitter : BundleData::Emitter {
  /// One image, or the frames of an animation. If there are none, the emitter creates no particles.
  std::vector<SpriteComponent> sprites;
};

/// A loaded bundle. All effects from the same bundle share it.
struct ParticleBundle {
  ParticleBundle(BundleData data, const AtlasData& atlas, TexturePtr texture);

  // Each function returns the first match, or null.
  const LoadedEmitter* FindEmitter(std::string_view name) const;
  const LoadedEmitter* FindEmitter(int id) const;
  const BundleData::Sequence* FindSequence(int id) const;

  std::vector<LoadedEmitter> emitters;
  std::vector<BundleData::Sequence> sequences;
  TexturePtr texture;
};

}  // namespace Plotvane::Particles
