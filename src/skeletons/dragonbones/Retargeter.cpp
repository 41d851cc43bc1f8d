#include "skeletons/dragonbones/Retargeter.h"

#include "skeletons/BoneSpace.h"

namespace Plotvane::Skeletons::Dragonbones {

// Finds a replacement in `to` for each bone of `from`: the bone with the same name, or else the replacement
// of its parent.
Retargeter::Retargeter(const Model& from, const Model& to) {
  for (const Bone& bone : from.bones) {
    const int matchingBone = to.FindBone(bone.name);
    if (matchingBone >= 0) {
      replacements.push_back({matchingBone, {}});
      continue;
    }
    const Replacement parent = bone.parent < 0 ? Replacement() : replacements[bone.parent];
    // Without a matching bone, use the parent's replacement, and keep the bone's position relative to its
    // parent.
    const Affine toParent = ComputeTransform(bone, {}, bone.setup);
    replacements.push_back({parent.bone, parent.toBone * toParent});
  }
}

AttachmentPtr Retargeter::Retarget(const Attachment& attachment, int slotBone) const {
  const auto shape = std::make_shared<Shape>(*attachment.shape);
  const bool isWeighted = !shape->influenceCounts.empty();
  for (Influence& influence : shape->influences) {
    if (isWeighted) {
      const Replacement& replacement = replacements[influence.bone];
      influence.bone = replacement.bone;
      influence.position = replacement.toBone.Apply(influence.position);
    } else {
      influence.bone = slotBone;
    }
  }
  const auto retargeted = std::make_shared<Attachment>(attachment);
  retargeted->shape = shape;
  // Remove the deform id. It is only unique within a file, so animations of the new skeleton would deform the
  // wrong mesh.
  retargeted->deformId = -1;
  return retargeted;
}

}  // namespace Plotvane::Skeletons::Dragonbones
