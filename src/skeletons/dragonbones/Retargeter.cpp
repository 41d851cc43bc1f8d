#include "skeletons/dragonbones/Retargeter.h"

#include "skeletons/BoneSpace.h"

namespace Plotvane::Skeletons::Dragonbones {

Retargeter::Retargeter(const Model& from, const Model& to) {
  for (const Bone& bone : from.bones) {
    const int sameName = to.FindBone(bone.name);
    if (sameName >= 0) {
      replacements.push_back({sameName, {}});
      continue;
    }
    // The new skeleton lacks this bone: use what replaces its parent, and keep the distance from the parent.
    const Replacement parent = bone.parent < 0 ? Replacement() : replacements[bone.parent];
    replacements.push_back({parent.bone, parent.toBone * Compose(bone, {}, bone.setup)});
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
  // Deform ids are only unique within a file: animations of the new skeleton would deform the wrong mesh.
  retargeted->deformId = -1;
  return retargeted;
}

}  // namespace Plotvane::Skeletons::Dragonbones
