#include "skeletons/Animation.h"

#include <algorithm>

#include "skeletons/Attachment.h"

namespace Plotvane::Skeletons {
namespace {

template <class Part>
void Move(const std::vector<Channel<Part>>& channels, float time, std::vector<Part>& parts) {
  for (const Channel<Part>& channel : channels) {
    if (time >= channel.keys.front().time) parts[channel.index].*channel.value = ValueAt(channel.keys, time);
  }
}

void Add(const DeformChannel::DeformKey& key, float share, std::vector<Vec2>& deform) {
  if (share == 0 || key.first >= deform.size()) return;
  const std::size_t count = std::min(key.offsets.size(), deform.size() - key.first);
  for (std::size_t i = 0; i < count; ++i) {
    Vec2& point = deform[key.first + i];
    point = point + key.offsets[i] * share;
  }
}

void Deform(const DeformChannel& channel, float time, SlotPose& slot) {
  if (!slot.attachment || slot.attachment->deformId != channel.deformId) return;
  if (time < channel.keys.front().time) return;
  slot.deform.assign(slot.attachment->shape->influences.size(), {});
  const std::size_t i = FindKey(channel.keys, time);
  const bool isLast = i + 1 == channel.keys.size();
  const float share = isLast ? 0 : Between(channel.keys[i], channel.keys[i + 1].time, 1, time);
  Add(channel.keys[i], 1 - share, slot.deform);
  if (!isLast) Add(channel.keys[i + 1], share, slot.deform);
}

}  // namespace

void Animation::Apply(float time, const Outfit& outfit, Pose& pose) const {
  Move(bones, time, pose.bones);
  Move(slots, time, pose.slots);
  Move(constraints, time, pose.constraints);
  for (const auto& [slot, keys] : attachments) {
    if (time < keys.front().time) continue;
    const int shown = keys[FindKey(keys, time)].attachment;
    pose.slots[slot].attachment = shown < 0 ? nullptr : outfit[slot][shown];
    pose.slots[slot].deform.clear();
  }
  for (const DeformChannel& channel : deforms) Deform(channel, time, pose.slots[channel.slot]);
  if (!drawOrders.empty() && time >= drawOrders.front().time) {
    const DrawOrder& order = drawOrders[FindKey(drawOrders, time)];
    pose.drawOrder = order.slots.empty() ? nullptr : &order.slots;
  }
}

}  // namespace Plotvane::Skeletons
