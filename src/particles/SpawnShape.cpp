#include "particles/SpawnShape.h"

#include <algorithm>
#include <cmath>
#include <numbers>

namespace Plotvane::Particles {
namespace {

constexpr float Pi = std::numbers::pi_v<float>;
/// Angles and radii below this value are treated as 0.
constexpr float ZeroTolerance = 0.001F;
/// The tolerance, in radians, within which an arc counts as a full circle.
constexpr float FullCircleTolerance = 0.1F;

bool IsFullCircle(float arcAngle) {
  return 2 * Pi - arcAngle < FullCircleTolerance;
}

/// Returns the angle of the first particle on an arc, relative to the emitter's rotation.
float FirstAngle(float arcAngle) {
  // A full circle starts at `arcAngle`, not at 0. The two directions differ slightly if the arc isn't exactly
  // 360 degrees, and existing effects rely on this start angle.
  if (IsFullCircle(arcAngle)) return arcAngle;
  return -arcAngle / 2;
}

}  // namespace

/// Computes the angles of the next burst's particles, for shapes that distribute them evenly over an arc.
void SpawnShape::SetBurstSize(int particleCount) {
  const float arcAngle = settings.params.angle;
  // An arc has a particle at both ends, so there is one gap less than there are particles.
  const int gapCount = IsFullCircle(arcAngle) ? particleCount : std::max(particleCount - 1, 1);
  angleStep = arcAngle / static_cast<float>(gapCount);
  nextAngle = FirstAngle(arcAngle);
}

/// Sets the position of a new particle within the emitter's shape, and its `rotation`, which determines the
/// direction in which it starts to move.
void SpawnShape::Place(Particle& particle, const EffectInstance& emitter, Random& random) {
  particle.position = emitter.position;
  particle.rotation = emitter.rotation;
  switch (settings.type) {
    case BundleData::Shape::None:
      return;  // all particles start at the emitter's position
    case BundleData::Shape::Box:
      return PlaceInBox(particle, emitter, random);
    case BundleData::Shape::Circle:
    case BundleData::Shape::Ring:
      return PlaceInCircleOrRing(particle, emitter, random);
  }
}

void SpawnShape::PlaceInBox(Particle& particle, const EffectInstance& emitter, Random& random) const {
  const BundleData::Params& box = settings.params;
  const float x = random.Between(-box.width / 2, box.width / 2);
  const float y = random.Between(-box.height / 2, box.height / 2);
  particle.position =
      Affine::FromPositionRotationScale(emitter.position, emitter.rotation, {1, 1}).Apply({x, y});
  if (box.radial) particle.rotation += std::atan2(y, x);
}

void SpawnShape::PlaceInCircleOrRing(Particle& particle, const EffectInstance& emitter, Random& random) {
  const float angle = emitter.rotation + ChooseDirectionInRadians(random);
  float distance = settings.params.radius;
  if (settings.type == BundleData::Shape::Circle)
    distance = distance > ZeroTolerance ? random.Between(0, distance) : 0;
  particle.position = emitter.position + UnitVector(angle) * distance;
  if (settings.params.radial) particle.rotation = angle;
}

/// Returns the direction from the center to the next particle, relative to the emitter's rotation.
float SpawnShape::ChooseDirectionInRadians(Random& random) {
  const float arcAngle = settings.params.angle;
  const bool isCircle = settings.type == BundleData::Shape::Circle;
  const bool isEvenlyDistributed = !isCircle && settings.params.uniform;
  if (isEvenlyDistributed) {
    // `SetBurstSize` has set the first angle and the step between the particles.
    const float angle = nextAngle;
    nextAngle += angleStep;
    return angle;
  }
  // For a circle, an arc of 0 means the full circle.
  if (isCircle && std::abs(arcAngle) < ZeroTolerance) return random.Between(-Pi, Pi);
  return random.Between(-arcAngle / 2, arcAngle / 2);
}

}  // namespace Plotvane::Particles
