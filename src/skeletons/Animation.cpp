#include "skeletons/Animation.h"

#include <algorithm>

#include "skeletons/Attachment.h"

namespace Plotvane::Skeletons {
namespace {

template <class Part>
void ApplyChannels(const std::vector<Channel<Part>>& channels, float time, std::vector<Part>& parts) {
  for (const Channel<Part>& channel : channels) {
    if (time >= channel.keys.front().time)
      parts[channel.index].*channel.property = ValueAt(channel.keys, time);
  }
}

void ApplyAttachment(const AttachmentChannel& channel, float time, const SkinAttachments& skinAttachments,
                     SlotPose& slot) {
  if (time < channel.keys.front().time) return;
  const int attachment = channel.keys[FindKey(channel.keys, time)].attachment;
  slot.attachment = attachment < 0 ? nullptr : skinAttachments[channel.slot][attachment];
  slot.deform.clear();
}

/// Adds the vertex offsets of a keyframe to `deform`, multiplied by `weight`.
void AddOffsets(const DeformChannel::DeformKey& key, float weight, std::vector<Vec2>& deform) {
  if (weight == 0 || key.firstInfluence >= deform.size()) return;
  const std::size_t count = std::min(key.offsets.size(), deform.size() - key.firstInfluence);
  for (std::size_t i = 0; i < count; ++i) {
    Vec2& offset = deform[key.firstInfluence + i];
    offset = offset + key.offsets[i] * weight;
  }
}

/// Deforms the attachment that a slot shows: moves its vertices to their animated positions at `time`.
void ApplyDeform(const DeformChannel& channel, float time, SlotPose& slot) {
  const bool showsAnimatedAttachment = slot.attachment && slot.attachment->deformId == channel.deformId;
  if (!showsAnimatedAttachment || time < channel.keys.front().time) return;
  slot.deform.assign(slot.attachment->shape->influences.size(), {});
  const std::size_t current = FindKey(channel.keys, time), next = current + 1;
  if (next == channel.keys.size()) return AddOffsets(channel.keys[current], /*weight=*/1, slot.deform);
  // Between two keyframes, use the weighted average of their offsets.
  const float nextWeight = Interpolate(channel.keys[current], channel.keys[next].time, /*endValue=*/1, time);
  AddOffsets(channel.keys[current], 1 - nextWeight, slot.deform);
  AddOffsets(channel.keys[next], nextWeight, slot.deform);
}

void ApplyDrawOrder(const std::vector<DrawOrder>& drawOrders, float time, Pose& pose) {
  if (drawOrders.empty() || time < drawOrders.front().time) return;
  const DrawOrder& order = drawOrders[FindKey(drawOrders, time)];
  pose.drawOrder = order.slots.empty() ? nullptr : &order.slots;
}

}  // namespace

void Animation::Apply(float time, const SkinAttachments& skinAttachments, Pose& pose) const {
  ApplyChannels(bones, time, pose.bones);
  ApplyChannels(slots, time, pose.slots);
  ApplyChannels(constraints, time, pose.constraints);
  for (const AttachmentChannel& channel : attachments)
    ApplyAttachment(channel, time, skinAttachments, pose.slots[channel.slot]);
  // Apply deforms after attachments: they only affect the attachment that the slot shows at this time.
  for (const DeformChannel& channel : deforms) ApplyDeform(channel, time, pose.slots[channel.slot]);
  ApplyDrawOrder(drawOrders, time, pose);
}

}  // namespace Plotvane::Skeletons
