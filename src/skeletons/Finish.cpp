/*
 * Checks that a model is consistent, then computes `Model::steps`, the order in which bones and
 * constraints are evaluated. `CheckParts` runs first, then `CheckAnimation` for each animation;
 * the first broken rule throws a `Fault`, whose text `Model::Finish` returns. `Sorter` comes last
 * because it indexes bones, slots and attachments without checks of its own. The checks only read
 * the model, while the sorter rewrites its steps.
 */
#include <algorithm>
#include <cmath>
#include <numeric>

#include "skeletons/Model.h"

namespace Plotvane::Skeletons {
namespace {

// Far beyond any character that was drawn by hand; beyond them a frame would take too long.
constexpr std::size_t MostBones = 10'000, MostConstraints = 1'000, MostSteps = 100'000, MostClipPoints = 200;

/// Ends the check with the first fault.
struct Fault {
  std::string text;
};

// Builds a message such as: bone "arm" stands before its parent. Because it throws, code after a
// call can rely on the condition.
void Expect(bool isRight, const char* part, const std::string& name, const char* fault) {
  if (!isRight) throw Fault{std::string(part) + " \"" + name + "\" " + fault};
}

/// Tells whether a number counts an entry of a list.
bool IsIn(const auto& list, int number) {
  return number >= 0 && static_cast<std::size_t>(number) < list.size();
}

void CheckAttachment(const Model& model, const Attachment* attachment, const std::string& name) {
  const auto expect = [&](bool isRight, const char* fault) { Expect(isRight, "attachment", name, fault); };
  // Must come first: the lines below dereference both pointers.
  expect(attachment && attachment->shape, "has no shape");
  const Shape& shape = *attachment->shape;
  const std::size_t points = shape.PointCount();
  expect(std::ranges::all_of(shape.influences, [&](const Influence& i) { return IsIn(model.bones, i.bone); }),
         "hangs on a bone that isn't there");
  expect(shape.influenceCounts.empty() ||
             std::accumulate(shape.influenceCounts.begin(), shape.influenceCounts.end(), std::size_t{}) ==
                 shape.influences.size(),
         "has points without bones");
  // Triangles store their corners as 16-bit indices, three in a row, which limits the number of
  // points.
  expect(points <= 65'535 && shape.triangles.size() % 3 == 0 &&
             std::ranges::all_of(shape.triangles, [&](std::uint16_t point) { return point < points; }),
         "has triangles of points that aren't there");
  switch (attachment->kind) {
    case Attachment::Kind::Picture:
      expect(attachment->uvs.size() == points, "doesn't say which part of the picture each point shows");
      break;
    case Attachment::Kind::Clipping:
      expect(points >= 3 && points <= MostClipPoints, "clips with too few or too many points");
      expect(attachment->lastClipped == -1 || IsIn(model.slots, attachment->lastClipped),
             "clips up to a slot that isn't there");
      break;
    case Attachment::Kind::Path: {
      expect(points >= 6 && points % 3 == 0, "is a path without curves");
      // A closed path has one more curve than an open one with the same points: 6 points make 2
      // curves if closed, and 1 if open.
      const std::size_t curves = points / 3 - (attachment->isClosed ? 0 : 1);
      expect(attachment->hasConstantSpeed || attachment->lengths.size() >= curves,
             "lacks lengths of its path");
      break;
    }
  }
}

void CheckParts(const Model& model) {
  if (model.bones.empty()) throw Fault{"no bones"};
  if (model.bones.size() > MostBones) throw Fault{"too many bones"};
  if (model.constraints.size() > MostConstraints) throw Fault{"too many constraints"};
  // Draw orders store slot indices as 16-bit numbers.
  if (model.slots.size() > 65'535) throw Fault{"too many slots"};
  for (std::size_t i = 0; i < model.bones.size(); ++i) {
    const Bone& bone = model.bones[i];
    // A parent must precede its children; -1 means no parent. This rules out cycles, so the walk
    // in `Sorter::Place` ends, and `ForgetBelow` finds all descendants in a single pass.
    Expect(bone.parent >= -1 && bone.parent < static_cast<int>(i), "bone", bone.name,
           "stands before its parent");
  }
  for (const Slot& slot : model.slots) {
    Expect(IsIn(model.bones, slot.bone), "slot", slot.name, "hangs on a bone that isn't there");
    Expect(slot.setupAttachment == -1 || IsIn(slot.attachments, slot.setupAttachment), "slot", slot.name,
           "shows something that isn't there");
  }
  for (const Constraint& constraint : model.constraints) {
    const auto expect = [&](bool isRight, const char* fault) {
      Expect(isRight, "constraint", constraint.name, fault);
    };
    expect(std::ranges::all_of(constraint.bones, [&](int bone) { return IsIn(model.bones, bone); }),
           "moves a bone that isn't there");
    // The target of a path constraint is a slot; for the other kinds it is a bone.
    const bool isPath = std::holds_alternative<PathConstraint>(constraint.kind);
    expect(isPath ? IsIn(model.slots, constraint.target) : IsIn(model.bones, constraint.target),
           "has a target that isn't there");
    // The solver reads the first and last bone, so the list can't be empty.
    if (std::holds_alternative<IkConstraint>(constraint.kind))
      expect(constraint.bones.size() == 1 || constraint.bones.size() == 2,
             "reaches with neither 1 nor 2 bones");
  }
  for (const Skin& skin : model.skins) {
    for (const Skin::Entry& entry : skin.entries) {
      // Stops at a bad slot number before using it as an index.
      Expect(IsIn(model.slots, entry.slot) && IsIn(model.slots[entry.slot].attachments, entry.name), "skin",
             skin.name, "dresses a slot that isn't there");
      CheckAttachment(model, entry.attachment.get(), model.slots[entry.slot].attachments[entry.name]);
    }
    Expect(std::ranges::all_of(skin.bones, [&](int bone) { return IsIn(model.bones, bone); }) &&
               std::ranges::all_of(skin.constraints,
                                   [&](int number) { return IsIn(model.constraints, number); }),
           "skin", skin.name, "names a bone or constraint that isn't there");
  }
}

void CheckAnimation(const Model& model, const Animation& animation) {
  const auto expect = [&](bool isRight, const char* fault) {
    Expect(isRight, "animation", animation.name, fault);
  };
  const auto expectKeys = [&](const auto& keys) {
    expect(!keys.empty(), "has a part without keys");
    // Tests for finite times first, since comparisons with NaN are false and would tell nothing
    // about the order. Keys with equal times pass.
    expect(std::ranges::all_of(keys, [](const auto& key) { return std::isfinite(key.time); }) &&
               std::ranges::is_sorted(keys, {}, [](const auto& key) { return key.time; }),
           "has keys out of order");
  };
  const auto expectChannels = [&](const auto& channels, const auto& parts) {
    for (const auto& channel : channels) {
      expect(IsIn(parts, channel.index) && channel.value, "moves something that isn't there");
      expectKeys(channel.keys);
    }
  };
  expect(std::isfinite(animation.duration) && animation.duration >= 0, "has no proper duration");
  expectChannels(animation.bones, model.bones);
  expectChannels(animation.slots, model.slots);
  expectChannels(animation.constraints, model.constraints);
  for (const AttachmentChannel& channel : animation.attachments) {
    expect(IsIn(model.slots, channel.slot), "changes a slot that isn't there");
    expectKeys(channel.keys);
    expect(std::ranges::all_of(channel.keys,
                               [&](const AttachmentChannel::Change& key) {
                                 return key.attachment == -1 ||
                                        IsIn(model.slots[channel.slot].attachments, key.attachment);
                               }),
           "shows something that isn't there");
  }
  for (const DeformChannel& channel : animation.deforms) {
    expect(IsIn(model.slots, channel.slot), "changes a slot that isn't there");
    expectKeys(channel.keys);
  }
  if (!animation.drawOrders.empty()) expectKeys(animation.drawOrders);
  std::vector<char> seen(model.slots.size());
  for (const DrawOrder& order : animation.drawOrders) {
    if (order.slots.empty()) continue;
    std::ranges::fill(seen, false);
    for (const std::uint16_t slot : order.slots) {
      if (slot < seen.size()) seen[slot] = true;
    }
    // Equal sizes and no slot left unseen together mean that each slot occurs exactly once. With
    // three slots, the order 0, 2, 2 has the right size but leaves slot 1 unseen.
    expect(order.slots.size() == seen.size() && std::ranges::all_of(seen, [](char is) { return is; }),
           "doesn't draw every slot once");
  }
}

/// Sorts out when each bone has to find its place, again after a constraint has moved what carries it.
class Sorter {
 public:
  explicit Sorter(Model& model) : model(model), isPlaced(model.bones.size()) {}

  // Writes a bone as its index and constraint `i` as `~i`, which is negative even for 0. Example:
  // bones 1 and 3 hang on bone 0, bone 2 on bone 1, and an IK constraint moves bone 1 with bone 3
  // as its target. The target adds 0 and 3, the moved bone 1, the constraint -1, and the last loop
  // 2.
  void Sort() {
    model.steps.clear();
    for (std::size_t i = 0; i < model.constraints.size(); ++i) {
      const Constraint& constraint = model.constraints[i];
      PlaceTarget(constraint);
      for (const int bone : constraint.bones) Place(bone);
      model.steps.push_back(~static_cast<int>(i));
      // The constraint updates its own bones but not their children, so those have to be placed
      // again before their next use.
      ForgetBelow(constraint.bones);
      if (model.steps.size() > MostSteps) throw Fault{"too many constraints for so many bones"};
    }
    for (std::size_t i = 0; i < model.bones.size(); ++i) Place(static_cast<int>(i));
  }

 private:
  void PlaceTarget(const Constraint& constraint) {
    if (!std::holds_alternative<PathConstraint>(constraint.kind)) return Place(constraint.target);
    Place(model.slots[constraint.target].bone);
    // The points of a path can hang on bones other than the slot's. The skin isn't known here, so
    // the bones of all skins count.
    for (const Skin& skin : model.skins) {
      for (const Skin::Entry& entry : skin.entries) {
        if (entry.slot != constraint.target || entry.attachment->kind != Attachment::Kind::Path) continue;
        for (const Influence& influence : entry.attachment->shape->influences) Place(influence.bone);
      }
    }
  }

  // Walks up to the nearest bone that is already placed, then adds the way in reverse so that
  // parents come before children. A bone that is still placed adds nothing.
  void Place(int bone) {
    way.clear();
    for (; bone >= 0 && !isPlaced[bone]; bone = model.bones[bone].parent) {
      isPlaced[bone] = true;
      way.push_back(bone);
    }
    model.steps.insert(model.steps.end(), way.rbegin(), way.rend());
  }

  // Marks the descendants of the moved bones as not placed; the moved bones keep their mark. In a
  // chain 0, 1, 2, 3 where bone 1 moves, bone 2 is reached through 1, then bone 3 through 2.
  void ForgetBelow(const std::vector<int>& moved) {
    std::vector<char> isMoved(model.bones.size());
    for (const int bone : moved) isMoved[bone] = true;
    for (std::size_t i = 0; i < model.bones.size(); ++i) {
      const int parent = model.bones[i].parent;
      if (isMoved[i] || parent < 0 || !isMoved[parent]) continue;
      isMoved[i] = true;
      isPlaced[i] = false;
    }
  }

  Model& model;
  // Whether a bone's transform would be up to date after the steps listed so far.
  std::vector<char> isPlaced;
  std::vector<int> way;
};

}  // namespace

// Returns an empty string on success. Can be called again after a change, since sorting starts
// from an empty list. Exceptions other than `Fault` pass through.
std::string Model::Finish() {
  try {
    CheckParts(*this);
    for (const Animation& animation : animations) CheckAnimation(*this, animation);
    Sorter(*this).Sort();
  } catch (const Fault& fault) {
    return fault.text;
  }
  return {};
}

}  // namespace Plotvane::Skeletons
