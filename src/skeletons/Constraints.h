#pragma once

#include "skeletons/Rig.h"

namespace Plotvane::Skeletons {

/// Moves the bones of a constraint and updates their transforms, but not those of their children. The
/// transforms of the bones and of the target must be up to date.
void ApplyConstraint(const Constraint& constraint, const ConstraintPose& pose,
                     const std::vector<SlotPose>& slots, Rig& rig);

// `ApplyConstraint` calls one of these overloads, depending on the kind of constraint. Each has its own
// source file.

void Apply(const IkConstraint& ikConstraint, const Constraint& constraint, const ConstraintPose& pose,
           const std::vector<SlotPose>& slots, Rig& rig);
void Apply(const TransformConstraint& transformConstraint, const Constraint& constraint,
           const ConstraintPose& pose, const std::vector<SlotPose>& slots, Rig& rig);
void Apply(const PathConstraint& pathConstraint, const Constraint& constraint, const ConstraintPose& pose,
           const std::vector<SlotPose>& slots, Rig& rig);

}  // namespace Plotvane::Skeletons
