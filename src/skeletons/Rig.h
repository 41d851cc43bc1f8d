#pragma once

#include <vector>

#include "skeletons/BoneSpace.h"
#include "skeletons/Model.h"

namespace Plotvane::Skeletons {

/// The bones of a skeleton while `Skeleton::Update` computes their transforms. A constraint that changes the
/// pose of a bone must call `UpdateTransform`; one that changes the transform must call `UpdatePose`.
struct Rig {
  explicit Rig(const Model& model)
      : bones(model.bones), poses(model.bones.size()), transforms(model.bones.size()) {}

  const Affine& ParentTransform(int bone) const {
    static constexpr Affine identity;
    const int parent = bones[bone].parent;
    return parent < 0 ? identity : transforms[parent];
  }
  /// Computes the transform of a bone from its pose and the transform of its parent.
  void UpdateTransform(int bone) {
    transforms[bone] = ComputeTransform(bones[bone], ParentTransform(bone), poses[bone]);
  }
  /// Computes the pose of a bone from its transform: the inverse of `UpdateTransform`.
  void UpdatePose(int bone) {
    poses[bone] = ComputePose(bones[bone], ParentTransform(bone), transforms[bone], poses[bone]);
  }

  const std::vector<Bone>& bones;
  std::vector<BonePose> poses;
  /// The transform of each bone, from bone space to skeleton space.
  std::vector<Affine> transforms;

  // Buffers for path constraints, reused to avoid allocations in every frame.
  std::vector<Vec2> pathPoints;
  std::vector<float> pathLengths;
};

}  // namespace Plotvane::Skeletons
