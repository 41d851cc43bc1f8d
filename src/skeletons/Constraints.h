#pragma once

#include "skeletons/Rig.h"

namespace Plotvane::Skeletons {

/// Moves the bones of a constraint and updates their transforms, but not those of their children. The
/// transforms of the bones and of the target must be up to date.
void ApplyConstraint(const Constraint& constraint, const ConstraintPose& pose,
                     const std::vector<SlotPose>& slots, Rig& rig);

// One overload for each kind of constraint, each in its own source file.

void Apply(const IkConstraint&, const Constraint&, const ConstraintPose&, const std::vector<SlotPose>&, Rig&);
void Apply(const TransformConstraint&, const Constraint&, const ConstraintPose&, const std::vector<SlotPose>&,
           Rig&);
void Apply(const PathConstraint&, const Constraint&, const ConstraintPose&, const std::vector<SlotPose>&,
           Rig&);

}  // namespace Plotvane::Skeletons
