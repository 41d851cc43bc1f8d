#include <algorithm>

#include "skeletons/BoneSpace.h"
#include "skeletons/DrawOrder.h"
#include "skeletons/dragonbones/ArmatureReader.h"

namespace Plotvane::Skeletons::Dragonbones {
namespace {

/// Adds the channel of one number, unless it never leaves the value that the part has anyway.
template <class Part>
void AddChannel(std::vector<Channel<Part>>& channels, int index, float Part::*value, const Part& setup,
                const std::vector<Frame>& frames, const std::vector<float>& values) {
  const bool moves = std::ranges::any_of(values, [&](float number) { return number != setup.*value; });
  if (moves) channels.push_back({index, value, MakeKeys(frames, values)});
}

/// What `read` makes of each frame.
template <class Read>
auto Map(const std::vector<Frame>& frames, Read read) {
  std::vector<decltype(read(*frames[0].data))> values;
  values.reserve(frames.size());
  for (const Frame& frame : frames) values.push_back(read(*frame.data));
  return values;
}

/// Turns go the shorter way unless a frame tells how often and to which side its bone turns.
std::vector<float> ReadTurns(const std::vector<Frame>& frames, const char* member, float setup) {
  std::vector<float> turns;
  for (std::size_t i = 0; i < frames.size(); ++i) {
    const float angle = setup - Number(*frames[i].data, member);
    if (i == 0) {
      turns.push_back(angle);
      continue;
    }
    float turn = WrapDegrees(angle - turns.back());
    const float clockwise = Number(*frames[i - 1].data, "clockwise");
    if (clockwise > 0) turn -= 360 * (clockwise - (turn <= 0 ? 1 : 0));
    if (clockwise < 0) turn -= 360 * (clockwise + (turn >= 0 ? 1 : 0));
    turns.push_back(turns.back() + turn);
  }
  return turns;
}

/// The points of a mesh that a frame moves.
struct Moved {
  /// Counted in single numbers.
  std::size_t first = 0;
  std::vector<float> numbers;

  float At(std::size_t place) const {
    return place >= first && place - first < numbers.size() ? numbers[place - first] : 0;
  }
  std::size_t End() const { return first + numbers.size(); }
};

}  // namespace

void ArmatureReader::ReadAnimation(const Json& source) {
  Animation& animation = model.animations.emplace_back();
  animation.name = Text(source, "name");
  animation.duration = Number(source, "duration", 1) / rate;
  animation.playCount = Integer(source, "playTimes", 1);
  ReadBoneFrames(source, animation);
  ReadSlotFrames(source, animation, armature->starts.emplace_back());
  ReadReachFrames(source, animation);
  ReadMeshFrames(source, animation);
  ReadDrawOrders(source, animation);
}

void ArmatureReader::ReadBoneFrames(const Json& source, Animation& animation) {
  static const Json still = Json::object();
  const auto transformOf = [](const Json& frame) -> const Json& {
    const Json* transform = Find(frame, "transform");
    return transform ? *transform : still;
  };
  for (const Json& timeline : List(source, "bone")) {
    const int bone = NumberOf(Text(timeline, "name"), boneNames);
    if (bone < 0) continue;
    const BonePose& setup = model.bones[bone].setup;
    const auto add = [&](float BonePose::*value, const std::vector<Frame>& frames, auto&& values) {
      AddChannel(animation.bones, bone, value, setup, frames, values);
    };
    // Older files have one list of whole transforms, newer ones a list for each kind of change.
    auto frames = ReadFrames(List(timeline, "frame"), rate);
    for (Frame& frame : frames) {
      const Json& transform = transformOf(*frame.data);
      frame.data = &transform;
    }
    const auto addPlace = [&] {
      add(&BonePose::x, frames, Map(frames, [&](auto& data) { return setup.x + Number(data, "x"); }));
      add(&BonePose::y, frames, Map(frames, [&](auto& data) { return setup.y - Number(data, "y"); }));
    };
    const auto addScale = [&](const char* x, const char* y) {
      add(&BonePose::scaleX, frames,
          Map(frames, [&](auto& data) { return setup.scaleX * Number(data, x, 1); }));
      add(&BonePose::scaleY, frames,
          Map(frames, [&](auto& data) { return setup.scaleY * Number(data, y, 1); }));
    };
    addPlace();
    addScale("scX", "scY");
    add(&BonePose::rotation, frames, ReadTurns(frames, "skY", setup.rotation));
    add(&BonePose::shearY, frames, Map(frames, [&](auto& data) {
      return setup.shearY - WrapDegrees(Number(data, "skX") - Number(data, "skY"));
    }));

    frames = ReadFrames(List(timeline, "translateFrame"), rate);
    addPlace();
    frames = ReadFrames(List(timeline, "scaleFrame"), rate);
    addScale("x", "y");
    frames = ReadFrames(List(timeline, "rotateFrame"), rate);
    add(&BonePose::rotation, frames, ReadTurns(frames, "rotate", setup.rotation));
    add(&BonePose::shearY, frames,
        Map(frames, [&](auto& data) { return setup.shearY - Number(data, "skew"); }));
  }
}

void ArmatureReader::ReadSlotFrames(const Json& source, Animation& animation,
                                    std::vector<ShownDisplay>& starts) {
  for (const Json& timeline : List(source, "slot")) {
    const int slot = NumberOf(Text(timeline, "name"), slotNames);
    if (slot < 0) continue;
    const auto addDisplays = [&](const char* frameList, const char* member) {
      const auto frames = ReadFrames(List(timeline, frameList), rate);
      if (frames.empty()) return;
      const int count = static_cast<int>(armature->displays[slot].size());
      const std::vector<int> shown = Map(frames, [&](const Json& data) {
        const int display = Integer(data, member);
        return display < count ? std::max(display, -1) : -1;
      });
      if (std::ranges::count(shown, shown[0]) == std::ssize(shown)) {
        starts.push_back({slot, shown[0]});
        return;
      }
      AttachmentChannel& channel = animation.attachments.emplace_back();
      channel.slot = slot;
      for (std::size_t i = 0; i < frames.size(); ++i) channel.keys.push_back({frames[i].time, shown[i]});
    };
    addDisplays("frame", "displayIndex");
    addDisplays("displayFrame", "value");

    for (const char* frameList : {"frame", "colorFrame"}) {
      const auto frames = ReadFrames(List(timeline, frameList), rate);
      const auto colorOf = [](const Json& data) {
        const Json* color = Find(data, "color");
        return color ? color : Find(data, "value");
      };
      // In older files these frames may tell of displays alone.
      if (std::ranges::none_of(frames, [&](const Frame& frame) { return colorOf(*frame.data); })) continue;
      const auto colors = Map(frames, [&](const Json& data) {
        const Json* color = colorOf(data);
        return color ? ReadColor(*color) : SlotPose();
      });
      for (const auto value : {&SlotPose::r, &SlotPose::g, &SlotPose::b, &SlotPose::a, &SlotPose::darkR,
                               &SlotPose::darkG, &SlotPose::darkB}) {
        std::vector<float> values;
        for (const SlotPose& color : colors) values.push_back(color.*value);
        AddChannel(animation.slots, slot, value, model.slots[slot].setup, frames, values);
      }
    }
  }
}

void ArmatureReader::ReadReachFrames(const Json& source, Animation& animation) {
  for (const Json& timeline : List(source, "ik")) {
    const std::string name = Text(timeline, "name");
    const auto reach = std::ranges::find(model.constraints, name, &Constraint::name);
    if (reach == model.constraints.end()) continue;
    const int number = static_cast<int>(reach - model.constraints.begin());
    auto frames = ReadFrames(List(timeline, "frame"), rate);
    const auto add = [&](float ConstraintPose::*value) {
      AddChannel(animation.constraints, number, value, reach->setup, frames,
                 Map(frames, [&](const Json& data) { return ReadReach(data).*value; }));
    };
    add(&ConstraintPose::mix);
    // A joint changes its side with a frame, not on the way to it.
    for (Frame& frame : frames) frame.ease = Ease::Hold;
    add(&ConstraintPose::bendsPositive);
  }
}

void ArmatureReader::ReadMeshFrames(const Json& source, Animation& animation) {
  for (const Json& timeline : List(source, "ffd")) {
    const auto frames = ReadFrames(List(timeline, "frame"), rate);
    const int slot = NumberOf(Text(timeline, "slot"), slotNames);
    if (slot < 0 || frames.empty()) continue;
    const std::string name = Text(timeline, "name");
    const auto display = std::ranges::find_if(
        armature->displays[slot], [&](const Display& shown) { return shown.mesh && shown.name == name; });
    if (display == armature->displays[slot].end()) continue;
    const Shape& shape = *display->mesh->shape;
    const std::map<int, Affine>& spaces = meshSpaces[display->mesh->deformId];

    const auto moved = Map(frames, [](const Json& data) {
      const int first = Integer(data, "offset");
      Expect(first >= 0, "a mesh is moved before its first point");
      return Moved{static_cast<std::size_t>(first), Numbers(data, "vertices")};
    });
    DeformChannel& channel = animation.deforms.emplace_back();
    channel.slot = slot;
    channel.deformId = display->mesh->deformId;
    for (std::size_t i = 0; i < frames.size(); ++i) {
      const Moved& now = moved[i];
      const Moved& next = moved[std::min(i + 1, frames.size() - 1)];
      ForEachKey(frames[i], [&](const Key& way, float from, float to) {
        DeformChannel::DeformKey& key = channel.keys.emplace_back();
        static_cast<Key&>(key) = way;
        const float part = to - from;
        if (way.ease == Ease::Curve && part != 0) {
          key.control1.y = (way.control1.y - from) / part;
          key.control2.y = (way.control2.y - from) / part;
        }
        // Only the points from the first to the last one that moves.
        const std::size_t firstPoint = std::min(now.first, from > 0 ? next.first : now.first) / 2;
        const std::size_t endPoint =
            std::min((std::max(now.End(), from > 0 ? next.End() : 0) + 1) / 2, shape.PointCount());
        std::size_t influence = 0;
        for (std::size_t point = 0; point < endPoint; ++point) {
          const std::size_t count = shape.influenceCounts.empty() ? 1 : shape.influenceCounts[point];
          if (point == firstPoint) key.first = influence;
          for (std::size_t left = count; left > 0; --left, ++influence) {
            if (point < firstPoint) continue;
            const auto at = [&](std::size_t place) { return std::lerp(now.At(place), next.At(place), from); };
            const Vec2 offset{at(2 * point), -at(2 * point + 1)};
            key.offsets.push_back(TransformDirection(spaces.at(shape.influences[influence].bone), offset));
          }
        }
        Count(influence);
      });
    }
  }
}

void ArmatureReader::ReadDrawOrders(const Json& source, Animation& animation) {
  const Json* timeline = Find(source, "zOrder");
  if (!timeline) return;
  for (const Frame& frame : ReadFrames(List(*timeline, "frame"), rate)) {
    const std::vector<float> numbers = Numbers(*frame.data, "zOrder");
    std::vector<std::pair<int, int>> moves;
    for (std::size_t i = 0; i + 1 < numbers.size(); i += 2) {
      Expect(std::abs(numbers[i]) < 1e6F && std::abs(numbers[i + 1]) < 1e6F, "slots move too far");
      moves.emplace_back(static_cast<int>(numbers[i]), static_cast<int>(numbers[i + 1]));
    }
    DrawOrder& order = animation.drawOrders.emplace_back();
    order.time = frame.time;
    if (moves.empty()) continue;
    Count(model.slots.size());
    order.slots = ReorderSlots(model.slots.size(), moves);
    Expect(!order.slots.empty(), "two slots move to one place");
  }
}

}  // namespace Plotvane::Skeletons::Dragonbones
