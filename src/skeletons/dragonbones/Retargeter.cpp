#include "skeletons/dragonbones/Retargeter.h"

#include "skeletons/BoneSpace.h"

namespace Plotvane::Skeletons::Dragonbones {

Retargeter::Retargeter(const Model& from, const Model& to) {
  for (const Bone& bone : from.bones) {
    const int same = to.FindBone(bone.name);
    if (same >= 0) {
      places.push_back({same, {}});
      continue;
    }
    const Place parent = bone.parent < 0 ? Place() : places[bone.parent];
    places.push_back({parent.bone, parent.toBone * Compose(bone, {}, bone.setup)});
  }
}

AttachmentPtr Retargeter::Retarget(const Attachment& attachment, int bone) const {
  const auto fitted = std::make_shared<Attachment>(attachment);
  // The animations that move single points know only those of their own file.
  fitted->deformId = -1;
  const auto shape = std::make_shared<Shape>(*attachment.shape);
  for (Influence& influence : shape->influences) {
    if (shape->influenceCounts.empty()) {
      influence.bone = bone;
    } else {
      const Place& place = places[influence.bone];
      influence = {place.bone, influence.weight, place.toBone.Apply(influence.position)};
    }
  }
  fitted->shape = shape;
  return fitted;
}

}  // namespace Plotvane::Skeletons::Dragonbones
