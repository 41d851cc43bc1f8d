#include "particles/SequenceEffect.h"

#include "base/Utf.h"
#include "particles/ParticleEffect.h"

namespace Plotvane::Particles {

void SequenceEffect::Update(float seconds, ParticleEffect& effect) {
  if (finished) return;
  time += seconds;
  const BundleData::EffectSettings& entry = sequence.effects[next];
  if (time < sequence.delay + entry.delay) return;
  // One in each update, even when more are due.
  Start(entry, effect);
  finished = ++next == sequence.effects.size();
}

void SequenceEffect::Start(const BundleData::EffectSettings& entry, ParticleEffect& effect) const {
  if (entry.componentType != BundleData::EffectSettings::Kind::Emitter) return;
  const std::optional<int> id = ToInt(entry.componentId);
  if (!id) return;
  const auto emitter = effect.Spawn({BundleData::Spawn::Kind::Emitter, *id}, position, rotation);
  if (emitter) emitter->rotation = rotation + effect.random.Between(entry.rotationMin, entry.rotationMax);
}

}  // namespace Plotvane::Particles
