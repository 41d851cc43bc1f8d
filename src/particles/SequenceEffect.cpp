#include "particles/SequenceEffect.h"

#include "base/Utf.h"
#include "particles/ParticleEffect.h"

namespace Plotvane::Particles {

/// Runs the next step of the sequence if it is due.
void SequenceEffect::Update(float seconds, ParticleEffect& effect) {
  if (finished) return;
  time += seconds;
  const BundleData::EffectSettings& step = sequence.effects[nextStep];
  if (time < sequence.delay + step.delay) return;
  // If several steps are due, each update runs only one of them.
  RunStep(step, effect);
  ++nextStep;
  finished = nextStep == sequence.effects.size();
}

void SequenceEffect::RunStep(const BundleData::EffectSettings& step, ParticleEffect& effect) const {
  if (step.componentType != BundleData::EffectSettings::Kind::Emitter) return;
  const std::optional<int> emitterId = ToInt(step.componentId);
  if (!emitterId) return;
  const auto emitter = effect.Spawn({BundleData::Spawn::Kind::Emitter, *emitterId}, position, rotation);
  if (emitter) emitter->rotation = rotation + effect.random.Between(step.rotationMin, step.rotationMax);
}

}  // namespace Plotvane::Particles
