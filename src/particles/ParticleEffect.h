#pragma once

#include <memory>
#include <vector>

#include "base/Random.h"
#include "particles/EffectInstance.h"
#include "particles/Particle.h"

namespace Plotvane::Particles {

/// A playing effect: snow, sparks, dust. It starts with one emitter, and all that follows from it lives in
/// the same space around that emitter's place. It never ends by itself.
class ParticleEffect {
 public:
  /// Both must outlive it.
  ParticleEffect(const ParticleBundle& bundle, const Emitter& emitter, Random& random);
  ParticleEffect(const ParticleEffect&) = delete;
  ParticleEffect& operator=(const ParticleEffect&) = delete;

  void Update(float seconds);

  /// For what runs in the effect: starts an emitter or a sequence at that place. Null when the bundle has
  /// none such, or when too much is running already.
  std::shared_ptr<EffectInstance> Spawn(const BundleData::Spawn&, Vec2 position, float rotation);
  /// How many particles may still come.
  int Room() const { return MostParticles - static_cast<int>(particles.size()); }

  Random& random;
  /// In the order in which they are drawn.
  std::vector<Particle> particles;

 private:
  // Far more than a device can show: a faulty bundle must not take all memory.
  static constexpr int MostParticles = 50'000, MostInstances = 5'000;
  /// Emitters may be each other's children.
  static constexpr int MostNesting = 8;

  std::shared_ptr<EffectInstance> Make(const BundleData::Spawn&) const;

  const ParticleBundle& bundle;
  std::vector<std::shared_ptr<EffectInstance>> instances;
  /// Of those that are started now with their children.
  int nesting = 0;
};

}  // namespace Plotvane::Particles
