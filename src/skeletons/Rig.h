#pragma once

#include <vector>

#include "skeletons/BoneSpace.h"
#include "skeletons/Model.h"

namespace Plotvane::Skeletons {

/// The bones of one skeleton while they find their places.
struct Rig {
  explicit Rig(const Model& model)
      : bones(model.bones), poses(model.bones.size()), placed(model.bones.size()) {}

  const Affine& ParentOf(int bone) const {
    static constexpr Affine origin;
    return bones[bone].parent < 0 ? origin : placed[bones[bone].parent];
  }
  /// Puts a bone where its pose says.
  void Place(int bone) { placed[bone] = Compose(bones[bone], ParentOf(bone), poses[bone]); }
  /// Makes the pose of a bone say where it was put.
  void Keep(int bone) { poses[bone] = Decompose(bones[bone], ParentOf(bone), placed[bone], poses[bone]); }

  const std::vector<Bone>& bones;
  std::vector<BonePose> poses;
  /// From the coordinates of each bone to those of the skeleton.
  std::vector<Affine> placed;

  // Kept for constraints along a path, which would need new memory in every frame.
  std::vector<Vec2> path;
  std::vector<float> pathEnds;
};

}  // namespace Plotvane::Skeletons
