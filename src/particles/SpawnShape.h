#pragma once

#include "base/Random.h"
#include "particles/BundleData.h"
#include "particles/Particle.h"

namespace Plotvane::Particles {

/// Chooses the initial position and direction of an emitter's particles.
class SpawnShape {
 public:
  explicit SpawnShape(const BundleData::Core& settings) : settings(settings) {}

  /// Must be called before the first particle of a burst is placed.
  void SetBurstSize(int particleCount);
  void Place(Particle&, const EffectInstance& emitter, Random&);

 private:
  void PlaceInBox(Particle&, const EffectInstance& emitter, Random&) const;
  void PlaceInCircleOrRing(Particle&, const EffectInstance& emitter, Random&);
  float ChooseDirectionInRadians(Random&);

  const BundleData::Core& settings;
  /// For particles that are distributed evenly over a ring: the angle of the next one, and the angle between
  /// neighbors.
  float nextAngle = 0, angleStep = 0;
};

}  // namespace Plotvane::Particles
