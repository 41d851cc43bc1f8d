#include "particles/ParticleBundle.h"

#include <algorithm>
#include <utility>

namespace Plotvane::Particles {
namespace {

/// Finds the images of an emitter's particles in the atlas. Returns an empty list if there are none.
std::vector<SpriteComponent> FindSprites(const BundleData::Settings& settings, const AtlasData& atlas) {
  using enum BundleData::ComponentType;
  std::vector<SpriteComponent> sprites;
  if (settings.componentType == Sprite) {
    const auto frame = atlas.frames.find(settings.componentID);
    if (frame != atlas.frames.end()) sprites.emplace_back(frame->second, settings.componentParams);
  } else if (settings.componentType == AnimatedSprite) {
    // The frames are sorted by name, so the frames of an animation are adjacent.
    const std::string prefix = "mc_" + settings.componentID + "_";
    for (auto frame = atlas.frames.lower_bound(prefix);
         frame != atlas.frames.end() && frame->first.starts_with(prefix); ++frame)
      sprites.emplace_back(frame->second, settings.componentParams);
  }
  return sprites;
}

/// Returns the distance from a particle to the center of its image, along one axis. `anchor` and `pivot` are
/// fractions of the image's size. If both are 0.5, the image is centered on the particle.
float CenterOffset(float size, float anchor, float pivot) {
  return size * (1 - (anchor + pivot));
}

/// Returns the first element whose member equals the value, or null.
template <class Element, class Value>
const Element* FindFirst(const std::vector<Element>& elements, const Value& value, auto member) {
  const auto found = std::ranges::find(elements, value, member);
  return found == elements.end() ? nullptr : &*found;
}

}  // namespace

SpriteComponent::SpriteComponent(const AtlasData::Frame& stored, const BundleData::ComponentParams& params)
    : halfSize{stored.spriteSourceSize.w / 2, stored.spriteSourceSize.h / 2},
      center{CenterOffset(stored.spriteSourceSize.w, params.anchorX, stored.pivot.x),
             CenterOffset(stored.spriteSourceSize.h, params.anchorY, stored.pivot.y)},
      frame{stored.frame.x, stored.frame.y, stored.frame.w, stored.frame.h},
      rotated(stored.rotated) {}

Emitter::Emitter(BundleData::Emitter data, const AtlasData& atlas)
    : BundleData::Emitter(std::move(data)), sprites(FindSprites(particleSettings, atlas)) {}

ParticleBundle::ParticleBundle(BundleData data, const AtlasData& atlas, TexturePtr newTexture)
    : sequences(std::move(data.sequences)), texture(std::move(newTexture)) {
  emitters.reserve(data.emitters.size());
  for (BundleData::Emitter& emitter : data.emitters) emitters.emplace_back(std::move(emitter), atlas);
  // Atlas files measure y from the top of the image, textures from the bottom.
  const auto textureHeight = static_cast<float>(texture ? texture->Height() : 0);
  for (Emitter& emitter : emitters) {
    for (SpriteComponent& sprite : emitter.sprites)
      sprite.frame.y = textureHeight - sprite.frame.y - sprite.frame.height;
  }
}

const Emitter* ParticleBundle::FindEmitter(std::string_view name) const {
  return FindFirst(emitters, name, &Emitter::name);
}

const Emitter* ParticleBundle::FindEmitter(int id) const {
  return FindFirst(emitters, id, &Emitter::id);
}

const BundleData::Sequence* ParticleBundle::FindSequence(int id) const {
  return FindFirst(sequences, id, &BundleData::Sequence::id);
}

}  // namespace Plotvane::Particles
