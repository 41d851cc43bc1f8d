#include "particles/ParticleBundle.h"

#include <algorithm>
#include <utility>

namespace Plotvane::Particles {
namespace {

/// Returns the distance from a particle to the center of its image, along one axis. `anchor` and `pivot` are
/// fractions of the image's size. If both are 0.5, the image is centered on the particle.
float CenterOffset(float size, float anchor, float pivot) {
  return size * (1 - (anchor + pivot));
}

/// Computes where in the atlas an image lies, and where it is drawn relative to the position of its particle.
SpriteComponent CreateSprite(const AtlasData::Frame& atlasFrame, const BundleData::ComponentParams& params,
                             float textureHeight) {
  const AtlasData::PosSize& area = atlasFrame.frame;
  const AtlasData::PosSize& size = atlasFrame.spriteSourceSize;
  // Atlas files measure y from the top of the image, textures from the bottom.
  const float yFromBottom = textureHeight - area.y - area.h;
  return {.halfSize = {size.w / 2, size.h / 2},
          .center = {CenterOffset(size.w, params.anchorX, atlasFrame.pivot.x),
                     CenterOffset(size.h, params.anchorY, atlasFrame.pivot.y)},
          .atlasArea = {area.x, yFromBottom, area.w, area.h},
          .isRotated = atlasFrame.rotated};
}

/// Finds the images of an emitter's particles in the atlas. Returns an empty list if there are none.
std::vector<SpriteComponent> FindSprites(const BundleData::Settings& settings, const AtlasData& atlas,
                                         float textureHeight) {
  using enum BundleData::ComponentType;
  std::vector<SpriteComponent> sprites;
  const auto addSprite = [&](const AtlasData::Frame& atlasFrame) {
    sprites.push_back(CreateSprite(atlasFrame, settings.componentParams, textureHeight));
  };
  if (settings.componentType == Sprite) {
    const auto frame = atlas.frames.find(settings.componentID);
    if (frame != atlas.frames.end()) addSprite(frame->second);
  } else if (settings.componentType == AnimatedSprite) {
    // The frames of an animation are called "mc_<name>_<number>". `atlas.frames` is sorted by name, so they
    // are adjacent.
    const std::string prefix = "mc_" + settings.componentID + "_";
    for (auto frame = atlas.frames.lower_bound(prefix);
         frame != atlas.frames.end() && frame->first.starts_with(prefix); ++frame)
      addSprite(frame->second);
  }
  return sprites;
}

/// Returns the first element whose member equals the value, or null.
template <class Element, class Value>
const Element* FindFirst(const std::vector<Element>& elements, const Value& value, auto member) {
  const auto found = std::ranges::find(elements, value, member);
  return found == elements.end() ? nullptr : &*found;
}

}  // namespace

ParticleBundle::ParticleBundle(BundleData data, const AtlasData& atlas, TexturePtr newTexture)
    : sequences(std::move(data.sequences)), texture(std::move(newTexture)) {
  const auto textureHeight = static_cast<float>(texture ? texture->Height() : 0);
  emitters.reserve(data.emitters.size());
  for (BundleData::Emitter& emitter : data.emitters) {
    std::vector<SpriteComponent> sprites = FindSprites(emitter.particleSettings, atlas, textureHeight);
    emitters.push_back({std::move(emitter), std::move(sprites)});
  }
}

const LoadedEmitter* ParticleBundle::FindEmitter(std::string_view name) const {
  return FindFirst(emitters, name, &LoadedEmitter::name);
}

const LoadedEmitter* ParticleBundle::FindEmitter(int id) const {
  return FindFirst(emitters, id, &LoadedEmitter::id);
}

const BundleData::Sequence* ParticleBundle::FindSequence(int id) const {
  return FindFirst(sequences, id, &BundleData::Sequence::id);
}

}  // namespace Plotvane::Particles
