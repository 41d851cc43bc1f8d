#pragma once

#include <memory>
#include <vector>

#include "particles/SpawnShape.h"

namespace Plotvane::Particles {

/// A running emitter.
class EmitterInstance : public EffectInstance {
 public:
  EmitterInstance(const LoadedEmitter& emitter, Random& random);

  void Init(ParticleEffect&) override;
  void Update(float seconds, ParticleEffect&) override;

 private:
  void EmitDueBursts(ParticleEffect&);
  /// Creates the particles of one burst, and advances them by the time since the burst was due.
  void EmitBurst(float secondsSinceDue, ParticleEffect&);

  const LoadedEmitter& emitter;
  SpawnShape shape;
  /// Frame rate of animated particles.
  float framesPerSecond = 0;
  double time = 0, nextSpawnTime = 0;
  bool hasEmittedSingleBurst = false;
  std::vector<std::shared_ptr<EffectInstance>> children;
};

}  // namespace Plotvane::Particles
