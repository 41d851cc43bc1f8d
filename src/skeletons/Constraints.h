#pragma once

#include "skeletons/Rig.h"

namespace Plotvane::Skeletons {

/// Lets a constraint move its bones, which have found their places already.
void Constrain(const Constraint& constraint, const ConstraintPose& pose, const std::vector<SlotPose>& slots,
               Rig& rig);

// The kinds, each in a file of its own.
void Apply(const IkConstraint&, const Constraint&, const ConstraintPose&, const std::vector<SlotPose>&, Rig&);
void Apply(const TransformConstraint&, const Constraint&, const ConstraintPose&, const std::vector<SlotPose>&,
           Rig&);
void Apply(const PathConstraint&, const Constraint&, const ConstraintPose&, const std::vector<SlotPose>&,
           Rig&);

}  // namespace Plotvane::Skeletons
