#include <algorithm>

#include "skeletons/Constraints.h"
#include "skeletons/TransformPoints.h"

namespace Plotvane::Skeletons {
namespace {

/// A chain of cubic Bezier curves that can be sampled by arc length: the distance from the start of the path.
///
/// Each curve is divided into steps of known length. Within a step, the curve's parameter is interpolated
/// linearly. If `Attachment::hasConstantSpeed` is true, each curve has 16 steps, measured in the current
/// pose. Otherwise, each curve is a single step, whose length comes from the file.
class Path {
 public:
  struct Sample {
    Vec2 position;
    /// A unit vector.
    Vec2 direction;
  };

  /// Computes the path in the current pose of the skeleton. Stores its points in buffers of `rig`, which are
  /// reused to avoid allocations.
  Path(const Attachment& attachment, const SlotPose& slot, Rig& rig)
      : points(rig.pathPoints), stepEnds(rig.pathLengths), isClosed(attachment.isClosed) {
    points.clear();
    TransformPoints(*attachment.shape, slot.deform, rig.transforms,
                    [this](Vec2 point) { points.push_back(point); });
    curveCount = points.size() / 3 - (isClosed ? 0 : 1);
    if (attachment.hasConstantSpeed) {
      MeasureSteps();
    } else {
      const auto begin = attachment.lengths.begin();
      stepEnds.assign(begin, begin + static_cast<long>(curveCount));
    }
  }

  float Length() const { return stepEnds.back(); }

  /// Returns the position and the direction of the path at this distance from its start.
  Sample At(float distance) const {
    const float length = Length();
    if (length <= 0 || !std::isfinite(length) || !std::isfinite(distance)) return {PointAt(0), {1, 0}};
    if (isClosed) {
      const float completedLaps = std::floor(distance / length);
      return SampleOnPath(std::clamp(distance - completedLaps * length, 0.0F, length));
    }
    // Beyond its ends, an open path continues as a straight line.
    const float overshoot = distance - std::clamp(distance, 0.0F, length);
    Sample sample = SampleOnPath(distance - overshoot);
    sample.position = sample.position + sample.direction * overshoot;
    return sample;
  }

 private:
  void MeasureSteps() {
    stepsPerCurve = 16;
    stepEnds.clear();
    float length = 0;
    for (std::size_t i = 0; i < curveCount * stepsPerCurve; ++i) {
      const auto step = static_cast<float>(i);
      length += Skeletons::Length(PointAt(step + 1) - PointAt(step));
      stepEnds.push_back(length);
    }
  }

  /// Returns the position and the direction at a distance between 0 and the length of the path.
  Sample SampleOnPath(float distance) const {
    const float step = StepAt(distance);
    // Approximate the tangent by a finite difference.
    constexpr float Offset = 0.01F;
    const float before = std::max(step - Offset, 0.0F);
    const float after = std::min(step + Offset, static_cast<float>(stepEnds.size()));
    const Vec2 difference = PointAt(after) - PointAt(before);
    const float length = Skeletons::Length(difference);
    return {PointAt(step), length > 0 ? difference * (1 / length) : Vec2{1, 0}};
  }

  /// Converts a distance from the start of the path to a fractional step index. For example, 2.5 is the
  /// middle of the third step.
  float StepAt(float distance) const {
    const auto found = std::min(std::ranges::lower_bound(stepEnds, distance), stepEnds.end() - 1);
    const auto step = static_cast<std::size_t>(found - stepEnds.begin());
    const float start = step > 0 ? stepEnds[step - 1] : 0, end = stepEnds[step];
    const float fraction = end > start ? (distance - start) / (end - start) : 0;
    return static_cast<float>(step) + fraction;
  }

  /// Returns a point on the path. `step`: a fractional step index, as returned by `StepAt`.
  Vec2 PointAt(float step) const {
    const float curvePosition = step / static_cast<float>(stepsPerCurve);
    const std::size_t curve = std::min(static_cast<std::size_t>(curvePosition), curveCount - 1);
    const float t = curvePosition - static_cast<float>(curve), r = 1 - t;
    // `points` has groups of three: a control point, a point on the curve, and the next control point.
    const std::size_t start = curve * 3 + 1, end = (start + 3) % points.size();
    return points[start] * (r * r * r) + points[start + 1] * (3 * r * r * t) +
           points[end - 1] * (3 * r * t * t) + points[end] * (t * t * t);
  }

  std::vector<Vec2>& points;
  /// The distance from the start of the path to the end of each step.
  std::vector<float>& stepEnds;
  bool isClosed;
  std::size_t curveCount = 0, stepsPerCurve = 1;
};

/// Returns the distance along the path from a bone to the next one.
float SpacingAfter(float boneLength, float pathLength, PathConstraint::Spacing mode, float spacing) {
  switch (mode) {
    case PathConstraint::Spacing::Length:
      return spacing + boneLength;
    case PathConstraint::Spacing::Percent:
      return spacing * pathLength;
    case PathConstraint::Spacing::Fixed:
      break;
  }
  return spacing;
}

/// Moves a bone to a point of the path. Rotates it in the direction of the path or towards the next bone,
/// depending on the constraint. `toNext`: the vector to the position of the next bone.
void AlignBone(const PathConstraint& constraint, const ConstraintPose& pose, const Path::Sample& sample,
               Vec2 toNext, float boneLength, Affine& transform) {
  const bool followsPath = constraint.rotationMode == PathConstraint::Rotation::Tangent;
  const bool pointsToNextBone = !followsPath && toNext != Vec2{};
  const Vec2 direction = pointsToNextBone ? toNext : sample.direction;
  const float angle = AngleOf(direction) + constraint.rotation;
  const float rotation = WrapDegrees(angle - AngleOf(AxisX(transform))) * pose.mixRotate;

  Vec2 scale{1, 1};
  if (constraint.rotationMode == PathConstraint::Rotation::ChainScale && boneLength > 0)
    scale.x = 1 + (Length(toNext) / boneLength - 1) * pose.mixRotate;

  const Vec2 position{transform.x + (sample.position.x - transform.x) * pose.mixX,
                      transform.y + (sample.position.y - transform.y) * pose.mixY};
  // Rotate the bone about its own start, not about the origin of the skeleton.
  transform.x = transform.y = 0;
  transform = Affine::FromPositionRotationScale(position, rotation * RadiansPerDegree, {1, 1}) * transform *
              Affine::Scaling(scale);
}

}  // namespace

// Places bones, such as those of a tail, one after another along a path.
void Apply(const PathConstraint& pathConstraint, const Constraint& constraint, const ConstraintPose& pose,
           const std::vector<SlotPose>& slots, Rig& rig) {
  const SlotPose& slot = slots[constraint.target];
  if (!slot.attachment || slot.attachment->kind != Attachment::Kind::Path) return;
  const Path path(*slot.attachment, slot, rig);

  const bool isPercent = pathConstraint.positionMode == PathConstraint::Position::Percent;
  float distance = isPercent ? pose.position * path.Length() : pose.position;
  Path::Sample sample = path.At(distance);
  for (const int bone : constraint.bones) {
    Affine& transform = rig.transforms[bone];
    const float boneLength = rig.bones[bone].length * Length(AxisX(transform));
    distance += SpacingAfter(boneLength, path.Length(), pathConstraint.spacingMode, pose.spacing);
    const Path::Sample next = path.At(distance);
    AlignBone(pathConstraint, pose, sample, next.position - sample.position, boneLength, transform);
    sample = next;
  }
  // Update the poses only after all bones have moved: a pose depends on the transform of the bone's parent,
  // which this constraint may have moved as well.
  for (const int bone : constraint.bones) rig.UpdatePose(bone);
}

}  // namespace Plotvane::Skeletons
