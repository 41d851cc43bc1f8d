#include <algorithm>
#include <array>
#include <utility>

#include "skeletons/DrawOrder.h"
#include "skeletons/spine/SpineDraft.h"

namespace Plotvane::Skeletons {
namespace {

/// Of all orders of drawing together: each names every slot.
constexpr std::size_t MostOrderedSlots = 5'000'000;

/// A number of a key: how it is found there, and how it becomes a whole value, as keys hold only what
/// changes.
struct Component {
  const char* name;
  float otherwise = 0;
  float factor = 1, shift = 0;

  float Read(const Json& key) const { return Whole(Number(key, name, otherwise)); }
  float Whole(float value) const { return value * factor + shift; }
};

template <class Entry>
Entry& Add(std::vector<Entry>& list, Entry entry) {
  list.push_back(std::move(entry));
  return list.back();
}

class AnimationReader {
 public:
  AnimationReader(const Json& json, SpineDraft& draft) : json(json), draft(draft) {}

  Animation Read(const std::string& name) {
    animation.name = name;
    for (const auto& [bone, timelines] : Members(json, "bones").items())
      ReadBone(Find(draft.bones, bone), timelines);
    for (const auto& [slot, timelines] : Members(json, "slots").items())
      ReadSlot(Find(draft.slots, slot), timelines);
    for (const auto& [ik, keys] : Members(json, "ik").items())
      ReadReach(Find(draft.constraints, "ik" + ik), keys);
    for (const auto& [transform, keys] : Members(json, "transform").items())
      ReadMixes(Find(draft.constraints, "transform" + transform), keys);
    for (const auto& [path, timelines] : Members(json, "path").items())
      ReadPath(Find(draft.constraints, "path" + path), timelines);
    ReadDeforms(Members(json, "deform"), [](const Json& keys) -> const Json& { return keys; });
    // Since version 4.1.
    ReadDeforms(Members(json, "attachments"),
                [](const Json& timelines) -> const Json& { return List(timelines, "deform"); });
    ReadDrawOrder(List(json, "drawOrder"));
    for (const Json& event : List(json, "events")) ReadTime(event);
    return std::move(animation);
  }

 private:
  float ReadTime(const Json& key) {
    const float time = Number(key, "time");
    animation.duration = std::max(animation.duration, time);
    return time;
  }

  /// The way from a key to the next one. A curve has four numbers for each component.
  Key ReadKey(const Json& json, std::size_t component, const auto& whole) {
    Key key{.time = ReadTime(json)};
    const Json* curve = Find(json, "curve");
    if (!curve) return key;
    if (curve->is_string()) {
      key.ease = Ease::Hold;
    } else if (curve->size() >= 4 * component + 4) {
      const auto number = [&](std::size_t i) { return ToNumber((*curve)[4 * component + i]); };
      key.ease = Ease::Curve;
      key.control1 = {number(0), whole(number(1))};
      key.control2 = {number(2), whole(number(3))};
    }
    return key;
  }

  template <class Part>
  void AddChannel(std::vector<Channel<Part>>& channels, int index, float Part::*value, const Json& keys,
                  std::size_t number, const Component& component) {
    if (keys.empty()) return;
    Channel<Part>& channel = Add(channels, {index, value});
    for (const Json& json : keys) {
      Key key = ReadKey(json, number, [&](float plain) { return component.Whole(plain); });
      key.value = component.Read(json);
      channel.keys.push_back(key);
    }
  }

  void ReadBone(int bone, const Json& timelines) {
    const BonePose& setup = draft.model.bones[bone].setup;
    const auto read = [&](const char* timeline, std::size_t number, float BonePose::*value,
                          const char* name) {
      AddChannel(animation.bones, bone, value, List(timelines, timeline), number, {name, 0, 1, setup.*value});
    };
    const auto scale = [&](const char* timeline, std::size_t number, float BonePose::*value,
                           const char* name) {
      AddChannel(animation.bones, bone, value, List(timelines, timeline), number, {name, 1, setup.*value, 0});
    };
    read("rotate", 0, &BonePose::rotation, "value");
    read("translate", 0, &BonePose::x, "x");
    read("translate", 1, &BonePose::y, "y");
    read("translatex", 0, &BonePose::x, "value");
    read("translatey", 0, &BonePose::y, "value");
    scale("scale", 0, &BonePose::scaleX, "x");
    scale("scale", 1, &BonePose::scaleY, "y");
    scale("scalex", 0, &BonePose::scaleX, "value");
    scale("scaley", 0, &BonePose::scaleY, "value");
    read("shear", 0, &BonePose::shearX, "x");
    read("shear", 1, &BonePose::shearY, "y");
    read("shearx", 0, &BonePose::shearX, "value");
    read("sheary", 0, &BonePose::shearY, "value");
  }

  void ReadColors(int slot, const Json& keys, const char* name, std::span<float SlotPose::*const> values,
                  std::size_t first) {
    if (keys.empty()) return;
    for (std::size_t i = 0; i < values.size(); ++i) {
      Channel<SlotPose>& channel = Add(animation.slots, {slot, values[i]});
      for (const Json& json : keys) {
        Key key = ReadKey(json, first + i, std::identity{});
        const Color color = ToColor(Text(json, name, "ffffffff"));
        key.value = std::array{color.r, color.g, color.b, color.a}[i];
        channel.keys.push_back(key);
      }
    }
  }

  void ReadSlot(int slot, const Json& timelines) {
    constexpr std::array light{&SlotPose::r, &SlotPose::g, &SlotPose::b, &SlotPose::a};
    constexpr std::array dark{&SlotPose::darkR, &SlotPose::darkG, &SlotPose::darkB};
    const auto withoutAlpha = std::span(light).first(3);
    ReadColors(slot, List(timelines, "rgba"), "color", light, 0);
    ReadColors(slot, List(timelines, "rgb"), "color", withoutAlpha, 0);
    AddChannel(animation.slots, slot, &SlotPose::a, List(timelines, "alpha"), 0, {"value", 1});
    ReadColors(slot, List(timelines, "rgba2"), "light", light, 0);
    ReadColors(slot, List(timelines, "rgba2"), "dark", dark, 4);
    ReadColors(slot, List(timelines, "rgb2"), "light", withoutAlpha, 0);
    ReadColors(slot, List(timelines, "rgb2"), "dark", dark, 3);

    const Json& changes = List(timelines, "attachment");
    if (changes.empty()) return;
    AttachmentChannel& channel = Add(animation.attachments, {slot});
    for (const Json& key : changes) {
      const Json* name = Find(key, "name");
      channel.keys.push_back(
          {ReadTime(key), name ? draft.NameAttachment(slot, name->get<std::string>()) : -1});
    }
  }

  /// What is on or off changes with a key, not on the way to it.
  void ReadSwitch(int constraint, float ConstraintPose::*value, const Json& keys, const char* name,
                  bool otherwise) {
    if (keys.empty()) return;
    Channel<ConstraintPose>& channel = Add(animation.constraints, {constraint, value});
    for (const Json& key : keys)
      channel.keys.push_back({ReadTime(key), Flag(key, name, otherwise) ? 1.0F : 0.0F, Ease::Hold});
  }

  void ReadReach(int constraint, const Json& keys) {
    AddChannel(animation.constraints, constraint, &ConstraintPose::mix, keys, 0, {"mix", 1});
    AddChannel(animation.constraints, constraint, &ConstraintPose::softness, keys, 1, {"softness"});
    ReadSwitch(constraint, &ConstraintPose::bendsPositive, keys, "bendPositive", true);
    ReadSwitch(constraint, &ConstraintPose::compresses, keys, "compress", false);
    ReadSwitch(constraint, &ConstraintPose::stretches, keys, "stretch", false);
  }

  void ReadMixes(int constraint, const Json& keys) {
    constexpr std::array values{&ConstraintPose::mixRotate, &ConstraintPose::mixX,
                                &ConstraintPose::mixY,      &ConstraintPose::mixScaleX,
                                &ConstraintPose::mixScaleY, &ConstraintPose::mixShearY};
    if (keys.empty()) return;
    for (std::size_t i = 0; i < values.size(); ++i) {
      Channel<ConstraintPose>& channel = Add(animation.constraints, {constraint, values[i]});
      for (const Json& json : keys) {
        Key key = ReadKey(json, i, std::identity{});
        key.value = Skeletons::ReadMixes(json).*values[i];
        channel.keys.push_back(key);
      }
    }
  }

  void ReadPath(int constraint, const Json& timelines) {
    const auto read = [&](const char* timeline, float ConstraintPose::*value) {
      const Json& keys = List(timelines, timeline);
      // A key leaves out what is 0, so that any of them may tell.
      const bool isNamed = std::ranges::any_of(keys, [&](const Json& key) { return key.contains(timeline); });
      AddChannel(animation.constraints, constraint, value, keys, 0, {isNamed ? timeline : "value"});
    };
    read("position", &ConstraintPose::position);
    read("spacing", &ConstraintPose::spacing);
    ReadMixes(constraint, List(timelines, "mix"));
  }

  void ReadDeforms(const Json& skins, const auto& keysOf) {
    for (const auto& [skinName, slots] : skins.items()) {
      const int skin = Find(draft.skins, skinName);
      for (const auto& [slotName, attachments] : slots.items()) {
        const int slot = Find(draft.slots, slotName);
        for (const auto& [name, timelines] : attachments.items()) {
          const auto found = draft.worn.find({skin, slot, draft.NameAttachment(slot, name)});
          if (found != draft.worn.end()) ReadDeform(slot, *found->second, keysOf(timelines));
        }
      }
    }
  }

  void ReadDeform(int slot, const Attachment& attachment, const Json& keys) {
    if (keys.empty()) return;
    DeformChannel& channel = Add(animation.deforms, {slot, attachment.deformId});
    for (const Json& json : keys) {
      DeformChannel::DeformKey& key = Add(channel.keys, {ReadKey(json, 0, std::identity{})});
      // Counts numbers, two for each point.
      const auto offset = static_cast<std::size_t>(std::clamp(Number(json, "offset"), 0.0F, 1e7F));
      key.first = offset / 2;
      const Json& numbers = List(json, "vertices");
      const std::size_t skipped = offset % 2;
      key.offsets.resize((numbers.size() + skipped + 1) / 2);
      for (std::size_t i = 0; i < numbers.size(); ++i) {
        Vec2& point = key.offsets[(i + skipped) / 2];
        ((i + skipped) % 2 == 0 ? point.x : point.y) = ToNumber(numbers[i]);
      }
    }
  }

  void ReadDrawOrder(const Json& keys) {
    const std::size_t count = draft.model.slots.size();
    if (keys.size() * count > MostOrderedSlots) throw FileFormatError("too many orders of drawing");
    std::vector<std::pair<int, int>> moves;
    for (const Json& key : keys) {
      DrawOrder& order = Add(animation.drawOrders, {ReadTime(key)});
      const Json& offsets = List(key, "offsets");
      if (offsets.empty()) continue;
      moves.clear();
      for (const Json& moved : offsets)
        moves.emplace_back(Find(draft.slots, Text(moved, "slot")), Integer(moved, "offset"));
      order.slots = ReorderSlots(count, moves);
      Expect(!order.slots.empty(), "an order of drawing without a place for each slot");
    }
  }

  const Json& json;
  SpineDraft& draft;
  Animation animation;
};

}  // namespace

Animation ReadAnimation(const std::string& name, const Json& animation, SpineDraft& draft) {
  return AnimationReader(animation, draft).Read(name);
}

}  // namespace Plotvane::Skeletons
