#pragma once

#include <cstddef>

#include "particles/BundleData.h"
#include "particles/EffectInstance.h"

namespace Plotvane::Particles {

/// Starts emitters one after another, each at its time, and leaves them to themselves.
class SequenceEffect : public EffectInstance {
 public:
  explicit SequenceEffect(const BundleData::Sequence& sequence) : sequence(sequence) {
    finished = sequence.effects.empty();
  }

  void Update(float seconds, ParticleEffect&) override;

 private:
  void Start(const BundleData::EffectSettings& entry, ParticleEffect&) const;

  const BundleData::Sequence& sequence;
  float time = 0;
  std::size_t next = 0;
};

}  // namespace Plotvane::Particles
