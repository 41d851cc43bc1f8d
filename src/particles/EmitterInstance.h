#pragma once

#include <memory>
#include <vector>

#include "particles/SpawnShape.h"

namespace Plotvane::Particles {

/// An emitter at work.
class EmitterInstance : public EffectInstance {
 public:
  EmitterInstance(const Emitter& emitter, Random& random);

  void Init(ParticleEffect&) override;
  void Update(float seconds, ParticleEffect&) override;

 private:
  /// One burst that was due so long ago.
  void Emit(float secondsAgo, ParticleEffect&);

  const Emitter& emitter;
  SpawnShape shape;
  float framesPerSecond = 0;
  double time = 0, nextSpawnTime = 0;
  /// Of an emitter that has only one.
  bool hasBurst = false;
  std::vector<std::shared_ptr<EffectInstance>> children;
};

}  // namespace Plotvane::Particles
