#include "particles/ParticleEffect.h"

#include "particles/EmitterInstance.h"
#include "particles/SequenceEffect.h"

namespace Plotvane::Particles {

ParticleEffect::ParticleEffect(const ParticleBundle& bundle, const LoadedEmitter& emitter, Random& random)
    : random(random), bundle(bundle) {
  Spawn({BundleData::Spawn::Kind::Emitter, emitter.id}, /*parentPosition=*/{}, /*parentRotation=*/0);
}

void ParticleEffect::Update(float seconds) {
  // Updates can start further instances, which are appended to the list and updated as well.
  for (std::size_t i = 0; i < instances.size(); ++i) {
    const std::shared_ptr<EffectInstance> instance = instances[i];
    instance->Update(seconds, *this);
  }
  for (Particle& particle : particles) particle.Update(seconds, *this);
  std::erase_if(instances, [](const auto& instance) { return instance->finished; });
  std::erase_if(particles, [](const Particle& particle) { return particle.dead; });
}

std::shared_ptr<EffectInstance> ParticleEffect::Spawn(const BundleData::Spawn& spawn, Vec2 parentPosition,
                                                      float parentRotation) {
  if (spawnDepth >= MaxSpawnDepth || instances.size() >= MaxInstances) return nullptr;
  std::shared_ptr<EffectInstance> instance = CreateEmitterOrSequence(spawn.type, spawn.id);
  if (!instance) return nullptr;
  // With `adoptRotation`, the instance's own rotation is relative to that of its parent.
  instance->adoptRotation = spawn.adoptRotation;
  instance->baseRotation = instance->rotation;
  instance->PlaceAtParent(parentPosition, parentRotation);
  // Track the nesting depth to limit it: `Init` calls `Spawn` for each child, which can have children as
  // well.
  ++spawnDepth;
  instance->Init(*this);
  --spawnDepth;
  instances.push_back(instance);
  return instance;
}

std::shared_ptr<EffectInstance> ParticleEffect::CreateEmitterOrSequence(BundleData::Spawn::Kind kind,
                                                                        int id) const {
  using enum BundleData::Spawn::Kind;
  if (kind == Emitter) {
    const auto* emitter = bundle.FindEmitter(id);
    return emitter ? std::make_shared<EmitterInstance>(*emitter, random) : nullptr;
  }
  const auto* sequence = kind == Sequence ? bundle.FindSequence(id) : nullptr;
  return sequence ? std::make_shared<SequenceEffect>(*sequence) : nullptr;
}

}  // namespace Plotvane::Particles
