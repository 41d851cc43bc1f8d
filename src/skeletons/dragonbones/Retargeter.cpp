#include "skeletons/dragonbones/Retargeter.h"

#include <utility>

#include "skeletons/BoneSpace.h"

namespace Plotvane::Skeletons::Dragonbones {
namespace {

/// Attaches a shape to another bone. Its position relative to the bone remains the same.
std::shared_ptr<const Shape> AttachToBone(Shape shape, int bone) {
  for (Influence& influence : shape.influences) influence.bone = bone;
  return std::make_shared<const Shape>(std::move(shape));
}

}  // namespace

Retargeter::Retargeter(const Model& from, const Model& to) {
  for (const Bone& bone : from.bones) replacements.push_back(FindReplacement(bone, to));
}

// Finds the bone with the same name in the new skeleton. If there is none, uses the replacement of the bone's
// parent, and keeps the bone's position relative to the parent.
Retargeter::Replacement Retargeter::FindReplacement(const Bone& bone, const Model& to) const {
  const int matchingBone = to.FindBone(bone.name);
  if (matchingBone >= 0) return {.newBone = matchingBone};
  const Affine toParent = ComputeTransform(bone, /*parent=*/{}, bone.setupPose);
  // A root bone is replaced by the root bone of the new skeleton, which is its first bone.
  const bool isRoot = bone.parent < 0;
  if (isRoot) return {.newBone = 0, .toNewBone = toParent};
  const Replacement& parent = replacements[bone.parent];
  return {.newBone = parent.newBone, .toNewBone = parent.toNewBone * toParent};
}

AttachmentPtr Retargeter::Retarget(const Attachment& attachment, int slotBone) const {
  const auto retargeted = std::make_shared<Attachment>(attachment);
  // Several bones can move a weighted mesh. Any other attachment moves only with the bone of its slot.
  const bool isWeighted = !attachment.shape->influenceCounts.empty();
  retargeted->shape = isWeighted ? RemapBones(*attachment.shape) : AttachToBone(*attachment.shape, slotBone);
  // Remove the id by which animations find the mesh that they deform. It is only unique within a file, so
  // animations of the new skeleton could otherwise deform the wrong mesh.
  retargeted->deformId = -1;
  return retargeted;
}

// Attaches a weighted mesh to the bones of the new skeleton. Where a bone has no counterpart, converts the
// positions to the space of the bone that replaces it.
std::shared_ptr<const Shape> Retargeter::RemapBones(Shape shape) const {
  for (Influence& influence : shape.influences) {
    const Replacement& replacement = replacements[influence.bone];
    influence.bone = replacement.newBone;
    influence.position = replacement.toNewBone.Apply(influence.position);
  }
  return std::make_shared<const Shape>(std::move(shape));
}

}  // namespace Plotvane::Skeletons::Dragonbones
