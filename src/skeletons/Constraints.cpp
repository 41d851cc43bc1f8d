/*
 * Picks the `Apply` overload for the constraint's kind; a kind without a matching overload doesn't
 * compile.
 */
#include "skeletons/Constraints.h"

namespace Plotvane::Skeletons {

void ApplyConstraint(const Constraint& constraint, const ConstraintPose& pose,
                     const std::vector<SlotPose>& slots, Rig& rig) {
  std::visit([&](const auto& kind) { Apply(kind, constraint, pose, slots, rig); }, constraint.kind);
}

}  // namespace Plotvane::Skeletons
