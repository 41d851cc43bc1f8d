#include "base/JsonRecords.h"
#include "particles/ParticleEffect.h"

using namespace Plotvane;
using namespace Plotvane::Particles;

/// Checks that every particle bundle that can be read can also be played.
extern "C" int LLVMFuzzerTestOneInput(const std::uint8_t* data, std::size_t size) {
  const std::string_view text = AsText({data, size});
  ReadJson<AtlasData>(text);
  auto read = ReadJson<BundleData>(text);
  if (!read) return 0;
  // Emitters without an image have no particles, so give an image to all of them.
  const AtlasData atlas{.frames = {{"mc_dot_1", {}}, {"mc_dot_2", {}}}, .meta = {}};
  for (BundleData::Emitter& emitter : read->emitters) {
    emitter.particleSettings.componentType = BundleData::ComponentType::AnimatedSprite;
    emitter.particleSettings.componentID = "dot";
  }
  const ParticleBundle bundle(std::move(*read), atlas, nullptr);
  for (const LoadedEmitter& emitter : bundle.emitters) {
    Random random(1);
    ParticleEffect effect(bundle, emitter, random);
    for (const float seconds : {0.0F, 0.02F, 0.6F}) effect.Update(seconds);
    for (const Particle& particle : effect.particles) particle.Sprite();
  }
  return 0;
}
