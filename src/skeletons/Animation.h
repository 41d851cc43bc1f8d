#pragma once

#include <string>
#include <vector>

#include "skeletons/Keys.h"
#include "skeletons/Pose.h"

namespace Plotvane::Skeletons {

/// The attachments that the current skin provides for each slot. `skinAttachments[slot][i]` has the name
/// `Slot::attachments[i]`. It is null if the skin has no attachment of that name.
using SkinAttachments = std::vector<std::vector<const Attachment*>>;

/// A timeline that animates one property of a bone, slot or constraint, such as the rotation of a bone. The
/// keys hold absolute values, not offsets from the setup pose.
template <class Part>
struct Channel {
  int index = 0;
  float Part::*property = nullptr;
  std::vector<Key> keys;
};

/// A timeline that switches the attachment of a slot.
struct AttachmentChannel {
  struct Change {
    float time = 0;
    /// Index in `Slot::attachments`; -1 to show nothing.
    int attachment = -1;
  };
  int slot = 0;
  std::vector<Change> keys;
};

/// A timeline that deforms an attachment by moving individual vertices. It has no effect while the slot shows
/// a different attachment.
struct DeformChannel {
  /// A key that uses `offsets` instead of `Key::value`. Its easing curve goes from 0 (the offsets of this
  /// key) to 1 (those of the next key).
  struct DeformKey : Key {
    /// `offsets[i]` is added to the position of `Shape::influences[firstInfluence + i]`. The other influences
    /// stay in place.
    std::size_t firstInfluence = 0;
    std::vector<Vec2> offsets;
  };
  int slot = 0;
  int deformId = 0;
  std::vector<DeformKey> keys;
};

struct DrawOrder {
  float time = 0;
  /// Indices of all slots from back to front. If empty, the slots are drawn in the order of `Model::slots`.
  std::vector<std::uint16_t> slots;
};

struct Animation {
  std::string name;
  float duration = 0;
  /// How many times the animation plays by default; 0 for an endless loop.
  int playCount = 0;
  std::vector<Channel<BonePose>> bones;
  std::vector<Channel<SlotPose>> slots;
  std::vector<Channel<ConstraintPose>> constraints;
  std::vector<AttachmentChannel> attachments;
  std::vector<DeformChannel> deforms;
  std::vector<DrawOrder> drawOrders;

  /// Writes the values of all timelines at `time` (in seconds) into the pose. Timelines whose first key is
  /// later than `time` have no effect.
  void Apply(float time, const SkinAttachments& skinAttachments, Pose& pose) const;
};

}  // namespace Plotvane::Skeletons
