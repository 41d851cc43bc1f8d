#pragma once

#include <vector>

#include "skeletons/Rig.h"

namespace Plotvane::Skeletons {

/// One instance of a model, with its own pose and skin. To show an animation:
///
///   skeleton.ResetPose();
///   animation.Apply(time, skeleton.GetOutfit(), skeleton.pose);
///   skeleton.Update();
class Skeleton {
 public:
  /// Starts in the setup pose with the default skin.
  explicit Skeleton(ModelPtr model);

  const Model& GetModel() const { return *model; }

  /// Callers may change the pose. Changes take effect on the next `Update`.
  Pose pose;

  /// Combines a skin of the model with the default skin. Slots keep their attachments until `ResetSlots`.
  void SetSkin(int skin);
  const Outfit& GetOutfit() const { return outfit; }

  /// Returns to the setup pose.
  void ResetPose();
  /// Resets only the colors, the attachments and the draw order.
  void ResetSlots();

  /// Computes the transforms of the bones from the pose.
  void Update();
  /// The transform from bone space to skeleton space, as of the last `Update`.
  const Affine& ToSkeleton(int bone) const { return rig.transforms[bone]; }
  const std::vector<Affine>& BoneTransforms() const { return rig.transforms; }
  /// Bones with `needsSkin` are active only with skins that list them.
  bool IsBoneActive(int bone) const { return activeBones[bone]; }

 private:
  void FillOutfit(int skin);
  /// Determines which bones and constraints are active.
  void ActivateParts(int skin);

  ModelPtr model;
  Outfit outfit;
  std::vector<char> activeBones, activeConstraints;
  Rig rig;
};

}  // namespace Plotvane::Skeletons
