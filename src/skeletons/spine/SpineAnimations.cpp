#include <algorithm>
#include <array>
#include <functional>
#include <utility>

#include "skeletons/DrawOrder.h"
#include "skeletons/spine/SpineModelBuilder.h"

namespace Plotvane::Skeletons {
namespace {

/// The limit for all draw orders of an animation together. Each one lists every slot, so a small malformed
/// file could otherwise exhaust memory.
constexpr std::size_t MaxDrawOrderEntries = 5'000'000;

/// A numeric member of a timeline's keys: its name in the file, its default and how to convert it.
struct KeyMember {
  const char* name;
  float defaultValue = 0;
  // Convert a stored number to the final value. Files store bone values relative to the setup pose: rotations
  // as an offset from it, scales as a factor.
  float factor = 1, offset = 0;

  float ToFinalValue(float stored) const { return stored * factor + offset; }
  float Read(const Json& key) const { return ToFinalValue(Number(key, name, defaultValue)); }
};

template <class Entry>
Entry& Append(std::vector<Entry>& list, Entry entry) {
  list.push_back(std::move(entry));
  return list.back();
}

class AnimationReader {
 public:
  explicit AnimationReader(SpineModelBuilder& builder) : builder(builder) {}

  /// Reads an animation. It has separate timelines for bones, slots and other parts of the skeleton.
  Animation Read(const std::string& name, const Json& json) {
    animation.name = name;
    for (const auto& [bone, timelines] : Members(json, "bones").items())
      ReadBoneTimelines(FindIndex(builder.bones, bone), timelines);
    for (const auto& [slot, timelines] : Members(json, "slots").items())
      ReadSlotTimelines(FindIndex(builder.slots, slot), timelines);
    ReadConstraints(json);
    ReadDeforms(Members(json, "deform"), DeformFormat::Keys);
    ReadDeforms(Members(json, "attachments"), DeformFormat::Timelines);
    ReadDrawOrders(List(json, "drawOrder"));
    // Events aren't supported, but an event after the last key makes the animation longer.
    for (const Json& event : List(json, "events")) ReadTime(event);
    return std::move(animation);
  }

 private:
  /// Returns the time of a key, and extends the animation's duration to it if necessary.
  float ReadTime(const Json& key) {
    const float time = Number(key, "time");
    animation.duration = std::max(animation.duration, time);
    return time;
  }

  /// Reads the time and the easing curve of a key, but not its value. A key can animate several components,
  /// such as x and y. Its "curve" contains the curves of all components one after the other, each with four
  /// numbers: the time and value of two control points. `component`: the index of the curve to read, such as
  /// 1 for y.
  Key ReadKey(const Json& json, std::size_t component, const auto& toFinalValue) {
    constexpr std::size_t NumbersPerCurve = 4;
    Key key{.time = ReadTime(json)};
    const Json* curve = Find(json, "curve");
    if (!curve) return key;
    const std::size_t start = NumbersPerCurve * component;
    if (curve->is_string()) {
      key.ease = Ease::Hold;
    } else if (curve->size() >= start + NumbersPerCurve) {
      const auto number = [&](std::size_t i) { return ToNumber((*curve)[start + i]); };
      key.ease = Ease::Curve;
      key.control1 = {number(0), toFinalValue(number(1))};
      key.control2 = {number(2), toFinalValue(number(3))};
    }
    return key;
  }

  /// Adds a channel for one property of a bone, slot or constraint. `component`: the index of the property
  /// among those that the keys animate, such as 1 for y if they animate x and y.
  template <class Part>
  void AddChannel(std::vector<Channel<Part>>& channels, int index, float Part::*property, const Json& keys,
                  std::size_t component, const KeyMember& member) {
    if (keys.empty()) return;
    Channel<Part>& channel = Append(channels, {index, property});
    for (const Json& json : keys) {
      Key key = ReadKey(json, component, [&](float stored) { return member.ToFinalValue(stored); });
      key.value = member.Read(json);
      channel.keys.push_back(key);
    }
  }

  // --- Bones

  /// Reads the timelines that animate a bone. Positions, rotations and shears are stored as offsets from the
  /// setup pose, scales as factors. x and y can have a common timeline or one each.
  void ReadBoneTimelines(int bone, const Json& timelines) {
    const BonePose& setupPose = builder.model.bones[bone].setupPose;
    // `component`: 0 for the first property that the timeline animates, 1 for the second.
    const auto readOffset = [&](const char* timeline, std::size_t component, float BonePose::*property,
                                const char* name) {
      const KeyMember member{.name = name, .defaultValue = 0, .offset = setupPose.*property};
      AddChannel(animation.bones, bone, property, List(timelines, timeline), component, member);
    };
    const auto readFactor = [&](const char* timeline, std::size_t component, float BonePose::*property,
                                const char* name) {
      const KeyMember member{.name = name, .defaultValue = 1, .factor = setupPose.*property};
      AddChannel(animation.bones, bone, property, List(timelines, timeline), component, member);
    };
    readOffset("rotate", 0, &BonePose::rotation, "value");
    readOffset("translate", 0, &BonePose::x, "x");
    readOffset("translate", 1, &BonePose::y, "y");
    readOffset("translatex", 0, &BonePose::x, "value");
    readOffset("translatey", 0, &BonePose::y, "value");
    readFactor("scale", 0, &BonePose::scaleX, "x");
    readFactor("scale", 1, &BonePose::scaleY, "y");
    readFactor("scalex", 0, &BonePose::scaleX, "value");
    readFactor("scaley", 0, &BonePose::scaleY, "value");
    readOffset("shear", 0, &BonePose::shearX, "x");
    readOffset("shear", 1, &BonePose::shearY, "y");
    readOffset("shearx", 0, &BonePose::shearX, "value");
    readOffset("sheary", 0, &BonePose::shearY, "value");
  }

  // --- Slots

  /// Reads the timelines that animate a slot: its color and its attachment, such as an image. With a
  /// two-color tint, a slot has a light color, which replaces white, and a dark color, which replaces black.
  void ReadSlotTimelines(int slot, const Json& timelines) {
    constexpr std::array light{&SlotPose::r, &SlotPose::g, &SlotPose::b, &SlotPose::a};
    constexpr std::array dark{&SlotPose::darkR, &SlotPose::darkG, &SlotPose::darkB};
    const auto lightWithoutAlpha = std::span(light).first(3);
    ReadColor(slot, List(timelines, "rgba"), "color", light, 0);
    ReadColor(slot, List(timelines, "rgb"), "color", lightWithoutAlpha, 0);
    AddChannel(animation.slots, slot, &SlotPose::a, List(timelines, "alpha"), 0,
               {.name = "value", .defaultValue = 1});
    // Each key's "curve" contains the curves of the light color first, then those of the dark color.
    ReadColor(slot, List(timelines, "rgba2"), "light", light, 0);
    ReadColor(slot, List(timelines, "rgba2"), "dark", dark, light.size());
    ReadColor(slot, List(timelines, "rgb2"), "light", lightWithoutAlpha, 0);
    ReadColor(slot, List(timelines, "rgb2"), "dark", dark, lightWithoutAlpha.size());
    ReadAttachmentChanges(slot, List(timelines, "attachment"));
  }

  /// Animates the red, green and blue components of a color, and alpha if `properties` includes it.
  /// `firstComponent`: the index of the red component among all components that the keys animate.
  void ReadColor(int slot, const Json& keys, const char* name, std::span<float SlotPose::*const> properties,
                 std::size_t firstComponent) {
    if (keys.empty()) return;
    for (std::size_t i = 0; i < properties.size(); ++i) {
      Channel<SlotPose>& channel = Append(animation.slots, {slot, properties[i]});
      for (const Json& json : keys) {
        Key key = ReadKey(json, firstComponent + i, std::identity{});
        const Color color = ToColor(Text(json, name, "ffffffff"));
        const std::array components{color.r, color.g, color.b, color.a};
        key.value = components[i];
        channel.keys.push_back(key);
      }
    }
  }

  void ReadAttachmentChanges(int slot, const Json& keys) {
    if (keys.empty()) return;
    AttachmentChannel& channel = Append(animation.attachments, {slot});
    for (const Json& json : keys) {
      AttachmentChannel::Change& change = Append(channel.keys, {.time = ReadTime(json)});
      if (const Json* name = Find(json, "name"))
        change.attachment = builder.FindOrAddAttachmentName(slot, name->get<std::string>());
    }
  }

  // --- Constraints

  void ReadConstraints(const Json& json) {
    for (const auto& [name, keys] : Members(json, "ik").items())
      ReadIkConstraint(FindIndex(builder.constraints, "ik" + name), keys);
    for (const auto& [name, keys] : Members(json, "transform").items())
      ReadMixTimeline(FindIndex(builder.constraints, "transform" + name), keys);
    for (const auto& [name, timelines] : Members(json, "path").items())
      ReadPathConstraint(FindIndex(builder.constraints, "path" + name), timelines);
  }

  void ReadIkConstraint(int constraint, const Json& keys) {
    AddChannel(animation.constraints, constraint, &ConstraintPose::mix, keys, 0,
               {.name = "mix", .defaultValue = 1});
    AddChannel(animation.constraints, constraint, &ConstraintPose::softness, keys, 1, {.name = "softness"});
    ReadFlag(constraint, &ConstraintPose::bendsPositive, keys, "bendPositive", true);
    ReadFlag(constraint, &ConstraintPose::compresses, keys, "compress", false);
    ReadFlag(constraint, &ConstraintPose::stretches, keys, "stretch", false);
  }

  /// Reads the keys of a boolean property. Its value changes at each key, without interpolation.
  void ReadFlag(int constraint, float ConstraintPose::*property, const Json& keys, const char* name,
                bool defaultValue) {
    if (keys.empty()) return;
    Channel<ConstraintPose>& channel = Append(animation.constraints, {constraint, property});
    for (const Json& json : keys) {
      const float flag = Flag(json, name, defaultValue) ? 1.0F : 0.0F;
      channel.keys.push_back({.time = ReadTime(json), .value = flag, .ease = Ease::Hold});
    }
  }

  /// Reads the keys that animate how strongly a constraint affects the rotation, position, scale and shear of
  /// its bones.
  void ReadMixTimeline(int constraint, const Json& keys) {
    constexpr std::array properties{&ConstraintPose::mixRotate, &ConstraintPose::mixX,
                                    &ConstraintPose::mixY,      &ConstraintPose::mixScaleX,
                                    &ConstraintPose::mixScaleY, &ConstraintPose::mixShearY};
    if (keys.empty()) return;
    for (std::size_t i = 0; i < properties.size(); ++i) {
      Channel<ConstraintPose>& channel = Append(animation.constraints, {constraint, properties[i]});
      for (const Json& json : keys) {
        Key key = ReadKey(json, i, std::identity{});
        key.value = ReadMixes(json).*properties[i];
        channel.keys.push_back(key);
      }
    }
  }

  void ReadPathConstraint(int constraint, const Json& timelines) {
    ReadPathTimeline(constraint, &ConstraintPose::position, List(timelines, "position"), "position");
    ReadPathTimeline(constraint, &ConstraintPose::spacing, List(timelines, "spacing"), "spacing");
    ReadMixTimeline(constraint, List(timelines, "mix"));
  }

  /// Reads the keys of a numeric property. Its value is called "value" in some files, and has the name of the
  /// timeline in others. Keys omit it if it is 0, so all keys must be checked to find out which name the file
  /// uses.
  void ReadPathTimeline(int constraint, float ConstraintPose::*property, const Json& keys, const char* name) {
    const bool hasName = std::ranges::any_of(keys, [&](const Json& key) { return key.contains(name); });
    AddChannel(animation.constraints, constraint, property, keys, 0, {.name = hasName ? name : "value"});
  }

  // --- Deformed attachments

  enum class DeformFormat {
    /// Before version 4.1, each attachment has a list of deform keys.
    Keys,
    /// Since version 4.1, each attachment has an object with several timelines, one of them named "deform".
    Timelines,
  };

  /// Reads the timelines that deform attachments. The file groups them by skin, slot and attachment.
  void ReadDeforms(const Json& skins, DeformFormat format) {
    for (const auto& [skinName, slots] : skins.items()) {
      const int skin = FindIndex(builder.skins, skinName);
      for (const auto& [slotName, attachments] : slots.items()) {
        const int slot = FindIndex(builder.slots, slotName);
        for (const auto& [name, json] : attachments.items()) {
          const int nameIndex = builder.FindOrAddAttachmentName(slot, name);
          const auto found = builder.attachments.find({skin, slot, nameIndex});
          if (found == builder.attachments.end()) continue;
          const Json& keys = format == DeformFormat::Keys ? json : List(json, "deform");
          ReadDeform(slot, found->second->deformId, keys);
        }
      }
    }
  }

  void ReadDeform(int slot, int deformId, const Json& keys) {
    if (keys.empty()) return;
    DeformChannel& channel = Append(animation.deforms, {slot, deformId});
    for (const Json& json : keys) {
      DeformChannel::DeformKey& key = Append(channel.keys, {ReadKey(json, /*component=*/0, std::identity{})});
      ReadDeformOffsets(json, key);
    }
  }

  /// Reads the offsets by which a key moves the influences of a mesh. "vertices" lists x and y of each
  /// offset, without the zeros at its start and end. "offset" is the number of zeros that are missing at the
  /// start.
  ///
  /// Example: "offset" 3 and "vertices" [5, 2, 4] mean the offsets (0, 0), (0, 5) and (2, 4).
  static void ReadDeformOffsets(const Json& json, DeformChannel::DeformKey& key) {
    const auto omittedCount = static_cast<std::size_t>(std::clamp(Number(json, "offset"), 0.0F, 1e7F));
    std::vector<float> numbers = Numbers(json, "vertices");
    // Add the missing zero if the list starts with a y coordinate or ends with an x coordinate.
    if (omittedCount % 2 == 1) numbers.insert(numbers.begin(), 0);
    if (numbers.size() % 2 == 1) numbers.push_back(0);

    key.firstInfluence = omittedCount / 2;
    for (std::size_t i = 0; i < numbers.size(); i += 2) key.offsets.push_back({numbers[i], numbers[i + 1]});
  }

  // --- Draw order

  /// Reads the keys that change the order in which the slots are drawn. Each key lists the slots that move,
  /// and by how many positions.
  void ReadDrawOrders(const Json& keys) {
    const std::size_t slotCount = builder.model.slots.size();
    if (keys.size() * slotCount > MaxDrawOrderEntries) throw FileFormatError("too many draw orders");
    for (const Json& json : keys) {
      DrawOrder& order = Append(animation.drawOrders, {.time = ReadTime(json)});
      const Json& offsets = List(json, "offsets");
      // If there are no offsets, leave `order.slots` empty, which means the model's original draw order.
      if (offsets.empty()) continue;
      std::vector<std::pair<int, int>> moves;
      for (const Json& move : offsets)
        moves.emplace_back(FindIndex(builder.slots, Text(move, "slot")), Integer(move, "offset"));
      order.slots = ReorderSlots(slotCount, moves);
      Expect(!order.slots.empty(), "a draw order with conflicting offsets");
    }
  }

  SpineModelBuilder& builder;
  Animation animation;
};

}  // namespace

Animation ReadAnimation(const std::string& name, const Json& animation, SpineModelBuilder& builder) {
  return AnimationReader(builder).Read(name, animation);
}

}  // namespace Plotvane::Skeletons
