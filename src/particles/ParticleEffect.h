#pragma once

#include <memory>
#include <vector>

#include "base/Random.h"
#include "particles/EffectInstance.h"
#include "particles/Particle.h"

namespace Plotvane::Particles {

/// A running particle effect such as snow or sparks. It starts with one emitter, which may start others. All
/// positions are relative to the first emitter. An effect never ends on its own, even if it has no particles
/// left.
class ParticleEffect {
 public:
  /// The bundle and the random generator must outlive the effect.
  ParticleEffect(const ParticleBundle& bundle, const LoadedEmitter& emitter, Random& random);
  ParticleEffect(const ParticleEffect&) = delete;
  ParticleEffect& operator=(const ParticleEffect&) = delete;

  void Update(float seconds);

  /// Starts an emitter or a sequence, and its children. Called by the effect's emitters, sequences and
  /// particles. Returns null if the bundle doesn't have that emitter or sequence, or if too many are running
  /// or nested.
  std::shared_ptr<EffectInstance> Spawn(const BundleData::Spawn&, Vec2 parentPosition, float parentRotation);
  /// Returns how many more particles the effect can have.
  int RemainingCapacity() const { return MaxParticles - static_cast<int>(particles.size()); }

  Random& random;
  /// The particles in draw order: the last one is in front.
  std::vector<Particle> particles;

 private:
  // More than any device can draw. Without these limits, a faulty bundle could exhaust memory.
  static constexpr int MaxParticles = 50'000, MaxInstances = 5'000;
  /// Maximum nesting depth of children. Without a limit, an emitter that is its own child would cause
  /// infinite recursion.
  static constexpr int MaxSpawnDepth = 8;

  /// Returns null if the bundle doesn't have the emitter or sequence.
  std::shared_ptr<EffectInstance> CreateEmitterOrSequence(BundleData::Spawn::Kind kind, int id) const;

  const ParticleBundle& bundle;
  /// The running emitters and sequences.
  std::vector<std::shared_ptr<EffectInstance>> instances;
  /// The number of nested calls of `Spawn`.
  int spawnDepth = 0;
};

}  // namespace Plotvane::Particles
