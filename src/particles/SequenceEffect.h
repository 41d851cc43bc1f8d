#pragma once

#include <cstddef>

#include "particles/BundleData.h"
#include "particles/EffectInstance.h"

namespace Plotvane::Particles {

/// A running sequence: starts emitters one after another. They then run independently of the sequence.
class SequenceEffect : public EffectInstance {
 public:
  explicit SequenceEffect(const BundleData::Sequence& sequence) : sequence(sequence) {
    finished = sequence.effects.empty();
  }

  void Update(float seconds, ParticleEffect&) override;

 private:
  void RunStep(const BundleData::EffectSettings& step, ParticleEffect&) const;

  const BundleData::Sequence& sequence;
  float time = 0;
  std::size_t nextStep = 0;
};

}  // namespace Plotvane::Particles
