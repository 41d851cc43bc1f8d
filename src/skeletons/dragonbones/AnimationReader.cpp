// The part of ArmatureReader that reads animations.

#include <algorithm>

#include "skeletons/BoneSpace.h"
#include "skeletons/DrawOrder.h"
#include "skeletons/dragonbones/ArmatureReader.h"

namespace Plotvane::Skeletons::Dragonbones {
namespace {

/// Calls `read` with the JSON object of each frame and returns the results.
template <class Read>
auto ReadValues(const std::vector<Frame>& frames, Read&& read) {
  std::vector<decltype(read(*frames[0].data))> values;
  values.reserve(frames.size());
  for (const Frame& frame : frames) values.push_back(read(*frame.data));
  return values;
}

/// Adds the channels of one bone, slot or constraint to an animation.
template <class Pose>
class ChannelWriter {
 public:
  ChannelWriter(std::vector<Channel<Pose>>& channels, int part, const Pose& setupPose)
      : setupPose(setupPose), channels(channels), part(part) {}

  /// Animates a property that has the value `values[i]` at `frames[i]`. If all values equal the setup pose,
  /// no channel is needed.
  void AddChannel(float Pose::*property, const std::vector<Frame>& frames, const std::vector<float>& values) {
    const bool hasChange =
        std::ranges::any_of(values, [&](float value) { return value != setupPose.*property; });
    if (hasChange) channels.push_back({part, property, MakeKeys(frames, values)});
  }

  /// Animates one property of a pose. `poses[i]` is the whole pose at `frames[i]`.
  void AddChannel(float Pose::*property, const std::vector<Frame>& frames, const std::vector<Pose>& poses) {
    std::vector<float> values;
    for (const Pose& pose : poses) values.push_back(pose.*property);
    AddChannel(property, frames, values);
  }

 protected:
  const Pose& setupPose;

 private:
  std::vector<Channel<Pose>>& channels;
  const int part;
};

/// Returns the counterclockwise rotation between two frames, in degrees.
///  - `shortest`: the rotation in the shorter direction
///  - `clockwiseTurns`: 0 to use `shortest`. 1 rotates clockwise by less than a full turn, 2 by one full turn
///    more, and so on. Negative numbers do the same counterclockwise.
///
/// Example: if `shortest` is 20, a `clockwiseTurns` of 1 results in -340, and 2 in -700.
float AddFullTurns(float shortest, float clockwiseTurns) {
  float fullTurns = clockwiseTurns;
  // If `shortest` already has the requested direction, it counts as the first turn: add one full turn less.
  if (clockwiseTurns > 0 && shortest <= 0) fullTurns -= 1;
  if (clockwiseTurns < 0 && shortest >= 0) fullTurns += 1;
  return shortest - 360 * fullTurns;
}

/// Reads the angle of each frame. Successive angles can differ by more than a full turn.
std::vector<float> ReadRotations(const std::vector<Frame>& frames, const char* member, float setupRotation) {
  std::vector<float> rotations;
  for (std::size_t i = 0; i < frames.size(); ++i) {
    // The file stores clockwise angles, relative to the setup pose.
    const float angle = setupRotation - Number(*frames[i].data, member);
    if (i == 0) {
      rotations.push_back(angle);
      continue;
    }
    const float previous = rotations.back();
    const float clockwiseTurns = Number(*frames[i - 1].data, "clockwise");
    rotations.push_back(previous + AddFullTurns(WrapDegrees(angle - previous), clockwiseTurns));
  }
  return rotations;
}

/// Adds the channels of one bone to an animation. The values in the file are relative to the setup pose.
class BoneChannelWriter : public ChannelWriter<BonePose> {
 public:
  using ChannelWriter::ChannelWriter;

  void AddPosition(const std::vector<Frame>& frames) {
    Add(&BonePose::x, frames, [&](const Json& data) { return setupPose.x + Number(data, "x"); });
    Add(&BonePose::y, frames, [&](const Json& data) { return setupPose.y - Number(data, "y"); });
  }
  void AddScale(const std::vector<Frame>& frames, const char* x, const char* y) {
    Add(&BonePose::scaleX, frames, [&](const Json& data) { return setupPose.scaleX * Number(data, x, 1); });
    Add(&BonePose::scaleY, frames, [&](const Json& data) { return setupPose.scaleY * Number(data, y, 1); });
  }
  void AddRotation(const std::vector<Frame>& frames, const char* member) {
    AddChannel(&BonePose::rotation, frames, ReadRotations(frames, member, setupPose.rotation));
  }
  /// `readSkew` returns the skew angle of a frame, which is clockwise.
  void AddShear(const std::vector<Frame>& frames, float (*readSkew)(const Json& data)) {
    Add(&BonePose::shearY, frames, [&](const Json& data) { return setupPose.shearY - readSkew(data); });
  }

 private:
  template <class Read>
  void Add(float BonePose::*property, const std::vector<Frame>& frames, Read&& read) {
    AddChannel(property, frames, ReadValues(frames, read));
  }
};

/// Reads bone animations of format 5.0, in which each frame has a complete transform.
void ReadTransformFrames(const Json& list, float frameRate, BoneChannelWriter& channelWriter) {
  static const Json noTransform = Json::object();
  std::vector<Frame> frames = ReadFrames(list, frameRate);
  // The properties of a frame are stored in its "transform" object.
  for (Frame& frame : frames) {
    const Json* const transform = Find(*frame.data, "transform");
    frame.data = transform ? transform : &noTransform;
  }
  channelWriter.AddPosition(frames);
  channelWriter.AddScale(frames, "scX", "scY");
  channelWriter.AddRotation(frames, "skY");
  channelWriter.AddShear(
      frames, [](const Json& data) { return WrapDegrees(Number(data, "skX") - Number(data, "skY")); });
}

/// Reads bone animations of format 5.5, in which position, scale and rotation have separate frames.
void ReadSeparateFrames(const Json& timeline, float frameRate, BoneChannelWriter& channelWriter) {
  channelWriter.AddPosition(ReadFrames(List(timeline, "translateFrame"), frameRate));
  channelWriter.AddScale(ReadFrames(List(timeline, "scaleFrame"), frameRate), "x", "y");
  const std::vector<Frame> rotations = ReadFrames(List(timeline, "rotateFrame"), frameRate);
  channelWriter.AddRotation(rotations, "rotate");
  channelWriter.AddShear(rotations, [](const Json& data) { return Number(data, "skew"); });
}

/// Returns the color of a frame. Some files call it "color", others "value". Returns null if the frame has no
/// color: in format 5.0, a frame may change only the display.
const Json* FindColor(const Json& frame) {
  const Json* const color = Find(frame, "color");
  return color ? color : Find(frame, "value");
}

bool HasColor(const Frame& frame) {
  return FindColor(*frame.data) != nullptr;
}

/// Reads the colors of a slot at a frame. Returns the default colors if the frame has none.
SlotPose ReadSlotPoseOfFrame(const Json& frame) {
  const Json* const color = FindColor(frame);
  return color ? ReadSlotPose(*color) : SlotPose();
}

/// The offsets by which a frame moves the vertices of a mesh.
class VertexOffsets {
 public:
  /// `numbers`: x and y of the first vertex, then those of the second, and so on. Leading and trailing zeros
  /// are omitted. `omittedCount`: the number of omitted leading zeros.
  VertexOffsets(std::vector<float> numbers, std::size_t omittedCount)
      : numbers(std::move(numbers)), omittedCount(omittedCount) {}

  // The range of vertices that the frame moves. `EndVertex` is exclusive.
  std::size_t FirstVertex() const { return omittedCount / 2; }
  std::size_t EndVertex() const { return (omittedCount + numbers.size() + 1) / 2; }

  Vec2 At(std::size_t vertex) const { return {NumberAt(2 * vertex), NumberAt(2 * vertex + 1)}; }

 private:
  float NumberAt(std::size_t index) const {
    const bool isOmitted = index < omittedCount || index >= omittedCount + numbers.size();
    return isOmitted ? 0 : numbers[index - omittedCount];
  }

  std::vector<float> numbers;
  std::size_t omittedCount;
};

VertexOffsets ReadVertexOffsets(const Json& frame) {
  const int omittedCount = Integer(frame, "offset");
  Expect(omittedCount >= 0, "a mesh deformation has a negative offset");
  return {Numbers(frame, "vertices"), static_cast<std::size_t>(omittedCount)};
}

/// Creates the keyframes of an animation that deforms a mesh.
class DeformKeyWriter {
 public:
  using DeformKey = DeformChannel::DeformKey;

  DeformKeyWriter(const Shape& shape, const BindPose& bindPose, AnimationSizeLimit& sizeLimit)
      : shape(shape), bindPose(bindPose), sizeLimit(sizeLimit) {
    firstInfluences.push_back(0);
    for (std::size_t i = 0; i < shape.VertexCount(); ++i) {
      const std::size_t count = shape.influenceCounts.empty() ? 1 : shape.influenceCounts[i];
      firstInfluences.push_back(firstInfluences.back() + count);
    }
  }

  std::vector<DeformKey> MakeKeys(const std::vector<Frame>& frames) const {
    const std::vector<VertexOffsets> offsets = ReadValues(frames, ReadVertexOffsets);
    std::vector<DeformKey> keys;
    for (std::size_t i = 0; i < frames.size(); ++i) {
      // After the last frame, the mesh keeps its shape.
      const std::size_t next = std::min(i + 1, frames.size() - 1);
      AddKeys(frames[i], offsets[i], offsets[next], keys);
    }
    return keys;
  }

 private:
  /// Adds the keys for the time between a frame and the next one: one for each segment of the frame's easing
  /// curve, or a single key if it has no curve.
  void AddKeys(const Frame& frame, const VertexOffsets& offsets, const VertexOffsets& nextOffsets,
               std::vector<DeformKey>& keys) const {
    const std::vector<Key> relativeKeys = MakeRelativeKeys(frame);
    for (std::size_t i = 0; i < relativeKeys.size(); ++i) {
      const bool isLast = i + 1 == relativeKeys.size();
      const float start = relativeKeys[i].value, end = isLast ? 1 : relativeKeys[i + 1].value;
      DeformKey& key = keys.emplace_back();
      static_cast<Key&>(key) = Rescale(relativeKeys[i], start, end);
      SetOffsets(key, offsets, nextOffsets, start);
    }
  }

  /// Converts the values of an easing curve segment from the range between `start` and `end` to the range
  /// from 0 to 1, which deform keys use.
  static Key Rescale(Key key, float start, float end) {
    key.value = 0;
    if (key.ease == Ease::Curve && end != start) {
      key.control1.y = (key.control1.y - start) / (end - start);
      key.control2.y = (key.control2.y - start) / (end - start);
    }
    return key;
  }

  /// Sets the vertex offsets of a key by interpolating between those of two frames. `fraction`: 0 for `from`,
  /// 1 for `to`.
  void SetOffsets(DeformKey& key, const VertexOffsets& from, const VertexOffsets& to, float fraction) const {
    // Only store offsets for the range of vertices that move.
    std::size_t firstVertex = from.FirstVertex(), endVertex = from.EndVertex();
    if (fraction > 0) {
      firstVertex = std::min(firstVertex, to.FirstVertex());
      endVertex = std::max(endVertex, to.EndVertex());
    }
    endVertex = std::min(endVertex, shape.VertexCount());
    sizeLimit.AddValues(firstInfluences[endVertex]);
    if (firstVertex >= endVertex) return;

    key.firstInfluence = firstInfluences[firstVertex];
    for (std::size_t vertex = firstVertex; vertex < endVertex; ++vertex) {
      const Vec2 start = from.At(vertex), end = to.At(vertex);
      // y points down in the file, but up in the skeleton.
      const Vec2 offset{std::lerp(start.x, end.x, fraction), -std::lerp(start.y, end.y, fraction)};
      // Convert the offset from mesh coordinates to those of each bone that moves the vertex.
      for (std::size_t i = firstInfluences[vertex]; i < firstInfluences[vertex + 1]; ++i)
        key.offsets.push_back(TransformDirection(bindPose.at(shape.influences[i].bone), offset));
    }
  }

  const Shape& shape;
  const BindPose& bindPose;
  AnimationSizeLimit& sizeLimit;
  /// For each vertex, the index of its first influence in `Shape::influences`. The last element is the total
  /// number of influences.
  std::vector<std::size_t> firstInfluences;
};

/// Reads which slots move to another position in the draw order. "zOrder" has two numbers for each of them:
/// the index of the slot, and the number of positions by which it moves to the front.
///
/// Example: [3, 1, 6, -2] moves slot 3 forward by one position, and slot 6 back by two.
std::vector<std::pair<int, int>> ReadSlotMoves(const Json& frame) {
  const std::vector<float> numbers = Numbers(frame, "zOrder");
  std::vector<std::pair<int, int>> moves;
  for (std::size_t i = 0; i + 1 < numbers.size(); i += 2) {
    const float slot = numbers[i], distance = numbers[i + 1];
    Expect(std::abs(slot) < 1e6F && std::abs(distance) < 1e6F, "a draw order has too large numbers");
    moves.emplace_back(static_cast<int>(slot), static_cast<int>(distance));
  }
  return moves;
}

/// For each frame, returns the index of the display (such as an image) to which the slot switches. -1 means
/// that the slot becomes empty.
std::vector<int> ReadDisplayIndices(const std::vector<Frame>& frames, const char* member,
                                    std::size_t displayCount) {
  return ReadValues(frames, [&](const Json& data) {
    const int display = Integer(data, member);
    const bool isValid = display >= 0 && display < static_cast<int>(displayCount);
    return isValid ? display : -1;
  });
}

/// Creates a timeline that switches a slot to the display with the index `displays[i]` at `frames[i]`.
AttachmentChannel MakeDisplayChannel(int slot, const std::vector<Frame>& frames,
                                     const std::vector<int>& displays) {
  AttachmentChannel channel{.slot = slot, .keys = {}};
  // Each display has an attachment with the same index.
  for (std::size_t i = 0; i < frames.size(); ++i) channel.keys.push_back({frames[i].time, displays[i]});
  return channel;
}

}  // namespace

// Reads an animation. The file specifies its duration in frames.
void ArmatureReader::ReadAnimation(const Json& source) {
  Animation& animation = skeleton.animations.emplace_back();
  animation.name = Text(source, "name");
  animation.duration = Number(source, "duration", 1) / frameRate;
  animation.playCount = Integer(source, "playTimes", 1);
  ReadBoneFrames(source, animation);
  ReadSlotFrames(source, animation);
  ReadIkFrames(source, animation);
  ReadDeformFrames(source, animation);
  ReadDrawOrders(source, animation);
}

void ArmatureReader::ReadBoneFrames(const Json& source, Animation& animation) {
  for (const Json& timeline : List(source, "bone")) {
    const int bone = FindIndex(Text(timeline, "name"), boneByName);
    if (bone < 0) continue;
    BoneChannelWriter channelWriter(animation.bones, bone, skeleton.bones[bone].setupPose);
    ReadTransformFrames(List(timeline, "frame"), frameRate, channelWriter);
    ReadSeparateFrames(timeline, frameRate, channelWriter);
  }
}

// Reads the animations of the slots: the display (such as an image) that each slot shows, and its color.
void ArmatureReader::ReadSlotFrames(const Json& source, Animation& animation) {
  // The displays that don't change while this animation plays.
  std::vector<SlotDisplay>& constantDisplays = armature->constantDisplays.emplace_back();
  for (const Json& timeline : List(source, "slot")) {
    const int slot = FindIndex(Text(timeline, "name"), slotByName);
    if (slot < 0) continue;
    // Format 5.0 stores the display and the color in the same frames, format 5.5 in separate ones.
    const Json& combinedFrames = List(timeline, "frame");
    ReadSlotDisplayFrames(combinedFrames, "displayIndex", slot, animation, constantDisplays);
    ReadSlotDisplayFrames(List(timeline, "displayFrame"), "value", slot, animation, constantDisplays);
    ReadColorFrames(combinedFrames, slot, animation);
    ReadColorFrames(List(timeline, "colorFrame"), slot, animation);
  }
}

// Reads the keyframes that switch a slot between its displays, for example between two images.
// `displayIndexKey`: the JSON key of the display's index.
void ArmatureReader::ReadSlotDisplayFrames(const Json& frameList, const char* displayIndexKey, int slot,
                                           Animation& animation, std::vector<SlotDisplay>& constantDisplays) {
  const std::vector<Frame> frames = ReadFrames(frameList, frameRate);
  if (frames.empty()) return;
  const std::vector<int> displays =
      ReadDisplayIndices(frames, displayIndexKey, armature->displays[slot].size());
  const bool isConstant =
      std::ranges::all_of(displays, [&](int display) { return display == displays.front(); });
  if (isConstant) {
    // Set this display only once, when the animation starts. A channel would set it in every frame, and undo
    // `Armature::SetDisplay`.
    constantDisplays.push_back({slot, displays.front()});
  } else {
    animation.attachments.push_back(MakeDisplayChannel(slot, frames, displays));
  }
}

// Reads the color animation of a slot.
void ArmatureReader::ReadColorFrames(const Json& frameList, int slot, Animation& animation) {
  const std::vector<Frame> frames = ReadFrames(frameList, frameRate);
  if (std::ranges::none_of(frames, HasColor)) return;
  const std::vector<SlotPose> colors = ReadValues(frames, ReadSlotPoseOfFrame);
  ChannelWriter<SlotPose> channelWriter(animation.slots, slot, skeleton.slots[slot].setupPose);
  for (const auto component : {&SlotPose::r, &SlotPose::g, &SlotPose::b, &SlotPose::a, &SlotPose::darkR,
                               &SlotPose::darkG, &SlotPose::darkB})
    channelWriter.AddChannel(component, frames, colors);
}

// Reads the keyframes of the constraints for inverse kinematics, which move an arm or leg so that its end
// reaches a target.
void ArmatureReader::ReadIkFrames(const Json& source, Animation& animation) {
  for (const Json& timeline : List(source, "ik")) {
    const std::string name = Text(timeline, "name");
    const auto constraint = std::ranges::find(skeleton.constraints, name, &Constraint::name);
    if (constraint == skeleton.constraints.end()) continue;
    const int index = static_cast<int>(constraint - skeleton.constraints.begin());
    std::vector<Frame> frames = ReadFrames(List(timeline, "frame"), frameRate);
    const std::vector<ConstraintPose> poses = ReadValues(frames, ReadIkPose);
    ChannelWriter<ConstraintPose> channelWriter(animation.constraints, index, constraint->setupPose);
    channelWriter.AddChannel(&ConstraintPose::mix, frames, poses);
    // The bend direction can't be interpolated: it changes abruptly at each keyframe.
    for (Frame& frame : frames) frame.ease = Ease::Hold;
    channelWriter.AddChannel(&ConstraintPose::bendsPositive, frames, poses);
  }
}

// Reads the timelines that deform meshes by moving their vertices. Example:
//
//   {"slot": "body", "name": "coat", "frame": [{"duration": 10, "offset": 2, "vertices": [5, 3]}, ...]}
//
// The first frame moves the second vertex of the mesh "coat" by 5 to the right and 3 down. "vertices" lists x
// and y of each vertex, without the zeros at its start and end. "offset" is the number of zeros that are
// missing at the start.
void ArmatureReader::ReadDeformFrames(const Json& source, Animation& animation) {
  for (const Json& timeline : List(source, "ffd")) {
    const std::vector<Frame> frames = ReadFrames(List(timeline, "frame"), frameRate);
    const int slot = FindIndex(Text(timeline, "slot"), slotByName);
    if (slot < 0 || frames.empty()) continue;
    const Attachment* const mesh = FindMesh(armature->displays[slot], Text(timeline, "name"));
    if (!mesh) continue;
    const DeformKeyWriter writer(*mesh->shape, bindPoses[mesh->deformId], sizeLimit);
    animation.deforms.push_back({slot, mesh->deformId, writer.MakeKeys(frames)});
  }
}

// Reads the keyframes that change the order in which the slots are drawn.
void ArmatureReader::ReadDrawOrders(const Json& source, Animation& animation) {
  const Json* const timeline = Find(source, "zOrder");
  if (!timeline) return;
  for (const Frame& frame : ReadFrames(List(*timeline, "frame"), frameRate))
    animation.drawOrders.push_back({frame.time, ReadDrawOrder(*frame.data)});
}

// Reads the draw order of a frame. Returns the indices of all slots from back to front, or an empty list for
// the original order.
std::vector<std::uint16_t> ArmatureReader::ReadDrawOrder(const Json& frame) {
  const std::vector<std::pair<int, int>> moves = ReadSlotMoves(frame);
  if (moves.empty()) return {};
  // Throws if the animations of the armature are too large.
  sizeLimit.AddValues(skeleton.slots.size());
  std::vector<std::uint16_t> slots = ReorderSlots(skeleton.slots.size(), moves);
  Expect(!slots.empty(), "a draw order moves a slot out of range or two slots to the same position");
  return slots;
}

}  // namespace Plotvane::Skeletons::Dragonbones
