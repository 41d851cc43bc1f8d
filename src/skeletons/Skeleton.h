#pragma once

#include <vector>

#include "skeletons/Rig.h"

namespace Plotvane::Skeletons {

/// One character that lives: a pose of a model and the clothes it wears.
///
///   skeleton.ResetPose();
///   animation.Apply(time, skeleton.GetOutfit(), skeleton.pose);
///   skeleton.Update();
class Skeleton {
 public:
  /// In the setup pose and the first skin.
  explicit Skeleton(ModelPtr model);

  const Model& GetModel() const { return *model; }

  /// To be changed by animations and others; `Update` makes it count.
  Pose pose;

  /// Combines a skin of the model with the default skin. Slots keep their attachments until they are reset.
  void SetSkin(int skin);
  const Outfit& GetOutfit() const { return outfit; }

  void ResetPose();
  /// Colours, attachments and order alone.
  void ResetSlots();

  /// Works out where the bones are.
  void Update();
  /// From the coordinates of a bone to those of the skeleton, as of the last `Update`.
  const Affine& ToSkeleton(int bone) const { return rig.placed[bone]; }
  const std::vector<Affine>& BoneTransforms() const { return rig.placed; }
  /// Some bones are active only with certain skins.
  bool IsBoneActive(int bone) const { return activeBones[bone]; }

 private:
  ModelPtr model;
  Outfit outfit;
  std::vector<char> activeBones, activeConstraints;
  Rig rig;
};

}  // namespace Plotvane::Skeletons
