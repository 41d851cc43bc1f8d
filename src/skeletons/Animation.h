#pragma once

#include <string>
#include <vector>

#include "skeletons/Keys.h"
#include "skeletons/Pose.h"

namespace Plotvane::Skeletons {

/// What each slot can show in the clothes that are worn: by the number of the slot, then by that of the name
/// in `Slot::attachments`. Null for nothing.
using Outfit = std::vector<std::vector<const Attachment*>>;

/// Moves one number of a bone, a slot or a constraint. Values are whole ones, not relative to the setup pose.
template <class Part>
struct Channel {
  int index = 0;
  float Part::*value = nullptr;
  std::vector<Key> keys;
};

/// Changes what a slot shows.
struct AttachmentChannel {
  struct Change {
    float time = 0;
    /// In `Slot::attachments`; below 0, nothing.
    int attachment = -1;
  };
  int slot = 0;
  std::vector<Change> keys;
};

/// Moves the points of a shape while the slot shows it.
struct DeformChannel {
  /// Its value is 0; that of the next key counts as 1.
  struct DeformKey : Key {
    /// From this influence on.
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
  /// How often the animation plays by default; 0 for an endless loop.
  int playCount = 0;
  std::vector<Channel<BonePose>> bones;
  std::vector<Channel<SlotPose>> slots;
  std::vector<Channel<ConstraintPose>> constraints;
  std::vector<AttachmentChannel> attachments;
  std::vector<DeformChannel> deforms;
  std::vector<DrawOrder> drawOrders;

  /// Writes what it moves into the pose and leaves the rest. Nothing moves before its first key.
  void Apply(float time, const Outfit& outfit, Pose& pose) const;
};

}  // namespace Plotvane::Skeletons
