/*
 * Loads particle effects from JSON and a texture, and plays one emitter of such a bundle as a UI
 * element. `LoadBundle` gives the data that the constructor takes. `Start` creates the running
 * effect, `Update` advances it and `Paint` draws its current particles. Before `Start`, the last
 * two do nothing.
 */
#include "ui/minigames/EffectView.h"

#include "base/Assets.h"
#include "base/JsonRecords.h"
#include "particles/ParticleRenderer.h"
#include "platform/files/Files.h"
#include "platform/ui/ElementPainter.h"
#include "ui/common/DynamicImage.h"

namespace Plotvane {

using namespace Particles;

namespace {

template <class Record>
std::optional<Record> ReadRecord(const std::string& path) {
  const auto file = Files::Read(AssetPath(path));
  return file ? ReadJson<Record>(AsText(*file)) : std::nullopt;
}

}  // namespace

// Reads `name`.json and `name`-atlas.json; the atlas in turn names the image to load. If any of
// the three can't be loaded, the result is null, which the constructor accepts.
EffectView::Bundle EffectView::LoadBundle(Graphics& graphics, const std::string& name) {
  auto data = ReadRecord<BundleData>(name + ".json");
  const auto atlas = ReadRecord<AtlasData>(name + "-atlas.json");
  if (!data || !atlas) return nullptr;
  TexturePtr texture = DynamicImage::LoadTexture(graphics, atlas->meta.image);
  return texture ? std::make_shared<ParticleBundle>(std::move(*data), *atlas, std::move(texture)) : nullptr;
}

// Without a bundle there is no emitter, so `Start` has no effect and the view stays empty.
EffectView::EffectView(Bundle effectBundle, const std::string& emitterName, Random& random)
    : bundle(std::move(effectBundle)),
      emitter(bundle ? bundle->FindEmitter(emitterName) : nullptr),
      random(random) {
  name = emitterName;
}

// Calling this again replaces the running effect with a new one.
void EffectView::Start() {
  if (emitter) effect = std::make_unique<ParticleEffect>(*bundle, *emitter, random);
}

void EffectView::Update(float seconds) {
  if (effect) effect->Update(seconds);
}

// Draws the particle effect: each particle is a rotated part of the effect's texture.
void EffectView::Paint(Ui::ElementPainter& painter) const {
  if (!effect) return;
  const auto textureWidth = static_cast<float>(bundle->texture->Width());
  const auto textureHeight = static_cast<float>(bundle->texture->Height());
  for (const Particle& particle : effect->particles) {
    const ParticleQuad quad(particle);
    // Particle positions are relative to the center of this element.
    const Vec2 center = Bounds().Center() + quad.center;
    const auto transformScope =
        painter.ScopedTransform(Affine::FromPositionRotationScale(center, quad.angle, {1, 1}), /*opacity=*/1);
    // The transform has moved the origin to the particle's center, so the area is centered on zero
    // to make the quad rotate about its middle. A half size of 8 by 4 gives x -8, y -4, width 16
    // and height 8.
    const Rect area{-quad.halfSize.x, -quad.halfSize.y, 2 * quad.halfSize.x, 2 * quad.halfSize.y};
    // Convert `quad.atlasArea` from texels to texture coordinates, which range from 0 to 1.
    const Rect crop{quad.atlasArea.x / textureWidth, quad.atlasArea.y / textureHeight,
                    quad.atlasArea.width / textureWidth, quad.atlasArea.height / textureHeight};
    painter.DrawTexture(bundle->texture, area, crop, /*radius=*/0, particle.color);
  }
}

}  // namespace Plotvane
