#pragma once

#include <memory>
#include <vector>

#include "base/Random.h"
#include "particles/EffectInstance.h"
#include "particles/ParticleBundle.h"

namespace Plotvane::Particles {

/// A value that changes over a particle's life: it may rise from 0 first, and then goes from one end to the
/// other.
struct LifeCurve {
  float start = 0, end = 0;
  float riseTime = 0, time = 0;

  void Spread(float life, float risingPart);
  float At(float age, const Easing& rise, const Easing& change) const;
};

/// One of the many small pictures of an effect.
struct Particle {
  /// Has the emitter's settings, but no place yet.
  Particle(const Emitter& emitter, float framesPerSecond)
      : emitter(&emitter), framesPerSecond(framesPerSecond) {}

  /// Draws its lots, once it has been placed and turned the way it will go.
  void Init(ParticleEffect&);
  void Update(float seconds, ParticleEffect&);

  /// The picture that it shows now.
  const SpriteComponent& Sprite() const;
  /// The one whose size and place it has all its life, also while it shows others.
  const SpriteComponent& FirstSprite() const { return emitter->sprites.front(); }
  /// 1 when it covers what lies behind, 0 when it adds light to it.
  float BlendWeight() const { return emitter->particleSettings.blendMode == 0 ? 1.0F : 0.0F; }

  Vec2 position;
  Vec2 scale{1, 1};
  float rotation = 0;
  Color color;
  float age = 0;
  /// The effect then forgets it.
  bool dead = false;

 private:
  using Spawns = std::vector<BundleData::Spawn>;

  void DrawMotion(Random&);
  void DrawRotation(Random&);
  void DrawScale(Random&);
  void Fall(float steps, ParticleEffect&);
  void Start(const Spawns& spawns, ParticleEffect&) const;
  void Die(ParticleEffect&);

  const Emitter* emitter;
  float framesPerSecond;
  float life = 0;
  Vec2 startPosition;
  /// With gravity, the way in a sixtieth of a second; otherwise the whole way.
  Vec2 velocity;
  float rotationSpeed = 0;
  /// How much of its speed it keeps when it meets the floor.
  Vec2 bounce;
  LifeCurve alpha, scaleX, scaleY;
  bool halfwayPending = false;
  std::vector<std::shared_ptr<EffectInstance>> children;
};

}  // namespace Plotvane::Particles
