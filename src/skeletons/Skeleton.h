#pragma once

#include <vector>

#include "skeletons/Rig.h"

namespace Plotvane::Skeletons {

/// One instance of a model, with its own pose and skin. To show an animation:
///
///   skeleton.ResetPose();
///   animation.Apply(time, skeleton.GetSkinAttachments(), skeleton.pose);
///   skeleton.Update();
class Skeleton {
 public:
  /// Starts in the setup pose with the default skin.
  explicit Skeleton(ModelPtr model);

  const Model& GetModel() const { return *model; }

  /// Callers may change the pose. Changes take effect on the next `Update`.
  Pose pose;

  /// Selects one of the model's skins. Attachments that the skin lacks come from the default skin. Slots
  /// continue to show their current attachments until `ResetSlots`.
  void SetSkin(int skin);
  const SkinAttachments& GetSkinAttachments() const { return skinAttachments; }

  /// Returns to the setup pose.
  void ResetPose();
  /// Resets the colors, attachments and draw order to the setup pose, but not the bones and constraints.
  void ResetSlots();

  /// Computes the transforms of the bones from the pose.
  void Update();
  /// Returns the transform from bone space to skeleton space that the last `Update` computed.
  const Affine& BoneToSkeleton(int bone) const { return rig.transforms[bone]; }
  const std::vector<Affine>& BoneTransforms() const { return rig.transforms; }
  /// Returns false if the bone belongs only to skins other than the current one. Slots of inactive bones
  /// aren't drawn.
  bool IsBoneActive(int bone) const { return activeBones[bone]; }

 private:
  void CollectSkinAttachments(int skin);
  /// Determines which bones and constraints are active with this skin.
  void ActivateBonesAndConstraints(int skin);
  void ActivateBoneAndAncestors(int bone);

  ModelPtr model;
  SkinAttachments skinAttachments;
  std::vector<char> activeBones, activeConstraints;
  Rig rig;
};

}  // namespace Plotvane::Skeletons
