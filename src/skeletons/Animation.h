#pragma once

#include <string>
#include <vector>

#include "skeletons/Keys.h"
#include "skeletons/Pose.h"

namespace Plotvane::Skeletons {

/// The attachments that slots can show with the current skin: `outfit[slot][i]` is the attachment with the
/// name `Slot::attachments[i]`. Null if the skin has no attachment of that name.
using Outfit = std::vector<std::vector<const Attachment*>>;

/// Animates one number of a bone, a slot or a constraint. The keys hold absolute values, not offsets from the
/// setup pose.
template <class Part>
struct Channel {
  int index = 0;
  float Part::*value = nullptr;
  std::vector<Key> keys;
};

/// Switches the attachment of a slot.
struct AttachmentChannel {
  struct Change {
    float time = 0;
    /// Index in `Slot::attachments`; -1 to show nothing.
    int attachment = -1;
  };
  int slot = 0;
  std::vector<Change> keys;
};

/// Deforms an attachment while its slot shows it, by moving individual vertices.
struct DeformChannel {
  /// The easing curve goes from 0 to 1: it determines the weight of the next key's offsets. `value` isn't
  /// used.
  struct DeformKey : Key {
    /// Index of the influence that the first offset applies to. The other offsets apply to the influences
    /// after it. Influences without an offset don't move.
    std::size_t first = 0;
    std::vector<Vec2> offsets;
  };
  int slot = 0;
  int deformId = 0;
  std::vector<DeformKey> keys;
};

struct DrawOrder {
  float time = 0;
  /// All slots from back to front; empty for the order of the model.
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

  /// Writes the animated values at `time` into the pose. Values that aren't animated, or whose first key is
  /// later, remain unchanged.
  void Apply(float time, const Outfit& outfit, Pose& pose) const;
};

}  // namespace Plotvane::Skeletons
