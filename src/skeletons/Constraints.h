#pragma once

#include "skeletons/Rig.h"

namespace Plotvane::Skeletons {

/// Moves the bones of a constraint. The transforms of its bones and of its target must be up to date.
/// Afterwards those of its bones are up to date again, but not those of their children.
void ApplyConstraint(const Constraint& constraint, const ConstraintPose& pose,
                     const std::vector<SlotPose>& slots, Rig& rig);

// One function for each kind of constraint, each in a file of its own.
void Apply(const IkConstraint&, const Constraint&, const ConstraintPose&, const std::vector<SlotPose>&, Rig&);
void Apply(const TransformConstraint&, const Constraint&, const ConstraintPose&, const std::vector<SlotPose>&,
           Rig&);
void Apply(const PathConstraint&, const Constraint&, const ConstraintPose&, const std::vector<SlotPose>&,
           Rig&);

}  // namespace Plotvane::Skeletons
