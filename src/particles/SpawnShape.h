#pragma once

#include "base/Random.h"
#include "particles/BundleData.h"
#include "particles/EffectInstance.h"
#include "particles/Particle.h"

namespace Plotvane::Particles {

/// Where an emitter's new particles start, and which way they point.
class SpawnShape {
 public:
  explicit SpawnShape(const BundleData::Core& core) : core(core) {}

  /// Called before the particles of a burst are placed.
  void Prepare(int count);
  void Place(Particle&, const EffectInstance& emitter, Random&);

 private:
  void PlaceInBox(Particle&, const EffectInstance& emitter, Random&) const;
  /// The way from the middle to the next particle, seen from the emitter's own direction.
  float NextAngle(Random&);

  const BundleData::Core& core;
  /// Of a burst that is spread evenly.
  float nextAngle = 0, angleStep = 0;
};

}  // namespace Plotvane::Particles
