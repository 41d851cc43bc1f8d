#pragma once

#include "platform/graphics/Geometry.h"

namespace Plotvane::Particles {

class ParticleEffect;

/// What runs in an effect and makes particles, or others that do. Whatever starts one may hold on to it to
/// move it about.
class EffectInstance {
 public:
  virtual ~EffectInstance() = default;

  /// Called once, when it stands in its place, to start what goes with it.
  virtual void Init(ParticleEffect&) {}
  virtual void Update(float seconds, ParticleEffect&) = 0;

  /// Goes where its starter is.
  void Follow(Vec2 place, float turn) {
    position = place;
    if (adoptRotation) rotation = baseRotation + turn;
  }

  Vec2 position;
  float rotation = 0;
  /// Its own part of the rotation when it turns with its starter.
  float baseRotation = 0;
  bool adoptRotation = false;
  /// The effect then forgets it.
  bool finished = false;
};

}  // namespace Plotvane::Particles
