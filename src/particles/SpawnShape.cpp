#include "particles/SpawnShape.h"

#include <cmath>
#include <numbers>
#include <utility>

namespace Plotvane::Particles {
namespace {

constexpr float Pi = std::numbers::pi_v<float>;

}  // namespace

void SpawnShape::Prepare(int count) {
  const float angle = core.params.angle;
  const bool isFullCircle = 2 * Pi - angle < 0.1F;
  nextAngle = isFullCircle ? angle : -angle / 2;
  // On an arc, both ends get a particle.
  angleStep = angle / static_cast<float>(isFullCircle ? count : count - 1);
}

void SpawnShape::Place(Particle& particle, const EffectInstance& emitter, Random& random) {
  using enum BundleData::Shape;
  particle.position = emitter.position;
  particle.rotation = emitter.rotation;
  if (core.type == None) return;
  if (core.type == Box) return PlaceInBox(particle, emitter, random);

  const float angle = emitter.rotation + NextAngle(random);
  float distance = core.params.radius;
  if (core.type == Circle) distance = distance > 0.001F ? random.Between(0, distance) : 0;
  particle.position = emitter.position + Vec2{std::cos(angle), std::sin(angle)} * distance;
  if (core.params.radial) particle.rotation = angle;
}

void SpawnShape::PlaceInBox(Particle& particle, const EffectInstance& emitter, Random& random) const {
  const BundleData::Params& box = core.params;
  const float x = random.Between(-box.width, box.width) / 2;
  const float y = random.Between(-box.height, box.height) / 2;
  particle.position = Affine::Placement(emitter.position, emitter.rotation, {1, 1}).Apply({x, y});
  if (box.radial) particle.rotation += std::atan2(y, x);
}

float SpawnShape::NextAngle(Random& random) {
  const float angle = core.params.angle;
  const bool isRing = core.type == BundleData::Shape::Ring;
  if (isRing && core.params.uniform) return std::exchange(nextAngle, nextAngle + angleStep);
  if (!isRing && std::abs(angle) < 0.001F) return random.Between(-Pi, Pi);
  return random.Between(-angle, angle) / 2;
}

}  // namespace Plotvane::Particles
