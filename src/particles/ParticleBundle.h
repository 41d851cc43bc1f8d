#pragma once

#include <string_view>
#include <vector>

#include "particles/AtlasData.h"
#include "particles/BundleData.h"
#include "platform/graphics/Texture.h"

namespace Plotvane::Particles {

/// A picture in the atlas and how it lies on a particle.
struct SpriteComponent {
  SpriteComponent(const AtlasData::Frame& frame, const BundleData::ComponentParams& params);

  /// The drawn rectangle around the particle's place.
  Vec2 halfSize, center;
  /// In the pixels of the atlas, y up.
  Rect frame;
  /// Its top points to the right there.
  bool rotated = false;
};

/// An emitter with the pictures that its particles show, one after the other; without any, it has no
/// particles.
struct Emitter : BundleData::Emitter {
  Emitter(BundleData::Emitter data, const AtlasData& atlas);

  std::vector<SpriteComponent> sprites;
};

/// A loaded bundle, shared by all effects that play from it.
struct ParticleBundle {
  ParticleBundle(BundleData data, const AtlasData& atlas, TexturePtr texture);

  /// The first with that name or number, or null.
  const Emitter* FindEmitter(std::string_view name) const;
  const Emitter* FindEmitter(int id) const;
  const BundleData::Sequence* FindSequence(int id) const;

  std::vector<Emitter> emitters;
  std::vector<BundleData::Sequence> sequences;
  TexturePtr texture;
};

}  // namespace Plotvane::Particles
