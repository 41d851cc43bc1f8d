#include <algorithm>

#include "skeletons/Constraints.h"
#include "skeletons/TransformPoints.h"

namespace Plotvane::Skeletons {
namespace {

/// A chain of curves that can be walked by length.
class Path {
 public:
  struct Spot {
    Vec2 place, direction;
  };

  Path(const Attachment& attachment, const SlotPose& slot, Rig& rig)
      : points(rig.path), ends(rig.pathEnds), isClosed(attachment.isClosed) {
    points.clear();
    TransformPoints(*attachment.shape, slot.deform, rig.placed,
                    [this](Vec2 point) { points.push_back(point); });
    curves = points.size() / 3 - (isClosed ? 0 : 1);
    ends.clear();
    if (attachment.hasConstantSpeed) {
      stepsPerCurve = 16;
      float length = 0;
      for (std::size_t i = 0; i < curves * stepsPerCurve; ++i) {
        length += Skeletons::Length(PlaceAt(i + 1) - PlaceAt(i));
        ends.push_back(length);
      }
    } else {
      ends.assign(attachment.lengths.begin(), attachment.lengths.begin() + static_cast<long>(curves));
    }
  }

  float Length() const { return ends.back(); }

  Spot At(float distance) const {
    const float length = Length();
    if (length <= 0 || !std::isfinite(length) || !std::isfinite(distance)) return {PlaceAt(0), {1, 0}};
    float beyond = 0;
    if (isClosed) {
      distance = std::clamp(distance - std::floor(distance / length) * length, 0.0F, length);
    } else {
      // An open path goes on straight at both ends.
      beyond = distance - std::clamp(distance, 0.0F, length);
      distance -= beyond;
    }
    const auto step = static_cast<std::size_t>(
        std::min(std::ranges::lower_bound(ends, distance), ends.end() - 1) - ends.begin());
    const float start = step > 0 ? ends[step - 1] : 0, end = ends[step];
    const float share = end > start ? (distance - start) / (end - start) : 0;
    const float at = static_cast<float>(step) + share;
    constexpr float little = 0.01F;
    const float last = static_cast<float>(ends.size());
    Vec2 direction = PlaceAt(std::min(at + little, last)) - PlaceAt(std::max(at - little, 0.0F));
    const float size = Skeletons::Length(direction);
    direction = size > 0 ? direction * (1 / size) : Vec2{1, 0};
    return {PlaceAt(at) + direction * beyond, direction};
  }

 private:
  /// Counted in steps from the start.
  Vec2 PlaceAt(float steps) const {
    const float at = steps / static_cast<float>(stepsPerCurve);
    const std::size_t curve = std::min(static_cast<std::size_t>(at), curves - 1);
    const float s = at - static_cast<float>(curve), r = 1 - s;
    const std::size_t first = curve * 3 + 1, next = (first + 3) % points.size();
    return points[first] * (r * r * r) + points[first + 1] * (3 * r * r * s) +
           points[next - 1] * (3 * r * s * s) + points[next] * (s * s * s);
  }

  std::vector<Vec2>& points;
  /// Length up to the end of each step.
  std::vector<float>& ends;
  bool isClosed;
  std::size_t curves = 0, stepsPerCurve = 1;
};

}  // namespace

void Apply(const PathConstraint& along, const Constraint& constraint, const ConstraintPose& pose,
           const std::vector<SlotPose>& slots, Rig& rig) {
  const SlotPose& slot = slots[constraint.target];
  if (!slot.attachment || slot.attachment->kind != Attachment::Kind::Path) return;
  const Path path(*slot.attachment, slot, rig);

  float distance = pose.position;
  if (along.positionMode == PathConstraint::Position::Percent) distance *= path.Length();
  Path::Spot spot = path.At(distance);
  for (const int bone : constraint.bones) {
    Affine& placed = rig.placed[bone];
    const float length = rig.bones[bone].length * Length(AxisX(placed));
    float step = pose.spacing;
    if (along.spacingMode == PathConstraint::Spacing::Length) step += length;
    if (along.spacingMode == PathConstraint::Spacing::Percent) step *= path.Length();
    distance += step;
    const Path::Spot next = path.At(distance);

    const bool isChain = along.rotationMode != PathConstraint::Rotation::Tangent;
    const Vec2 toNext = next.place - spot.place;
    const float angle = AngleOf(isChain && toNext != Vec2{} ? toNext : spot.direction) + along.rotation;
    const float turn = WrapDegrees(angle - AngleOf(AxisX(placed))) * pose.mixRotate;
    Vec2 size{1, 1};
    if (along.rotationMode == PathConstraint::Rotation::ChainScale && length > 0)
      size.x = 1 + (Length(toNext) / length - 1) * pose.mixRotate;
    const Vec2 place{placed.x + (spot.place.x - placed.x) * pose.mixX,
                     placed.y + (spot.place.y - placed.y) * pose.mixY};
    placed.x = placed.y = 0;
    placed = Affine::Placement(place, turn * RadiansPerDegree, {1, 1}) * placed * Affine::Scaling(size);
    spot = next;
  }
  for (const int bone : constraint.bones) rig.Keep(bone);
}

}  // namespace Plotvane::Skeletons
