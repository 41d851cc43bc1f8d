#include <algorithm>
#include <cmath>
#include <numeric>
#include <ranges>

#include "skeletons/Model.h"

namespace Plotvane::Skeletons {
namespace {

// Far more than any real character needs. A malformed file with more would slow down every frame.
constexpr std::size_t MaxBones = 10'000, MaxConstraints = 1'000, MaxUpdateSteps = 100'000,
                      MaxClippingVertices = 200;
/// Slots and vertices have 16-bit indices, so there can't be more of them.
constexpr std::size_t MaxSlots = 65'535, MaxVertices = 65'535;

// --- Validation

/// Thrown by the checks below if the model is invalid. `Model::FinishLoading` returns the message.
struct ValidationError {
  std::string message;
};

/// Checks one part of a model, such as a bone. Its error messages begin with the kind and the name of the
/// part.
class PartValidator {
 public:
  PartValidator(const char* kind, const std::string& name) : kind(kind), name(name) {}

  void Expect(bool condition, const char* error) const {
    if (!condition) throw ValidationError{std::string(kind) + " \"" + name + "\" " + error};
  }

 private:
  const char* kind;
  const std::string& name;
};

bool IsValidIndex(const auto& list, int index) {
  return index >= 0 && static_cast<std::size_t>(index) < list.size();
}

/// Also accepts -1, which means "none".
bool IsValidIndexOrNone(const auto& list, int index) {
  return index == -1 || IsValidIndex(list, index);
}

bool AreValidIndices(const auto& list, const std::vector<int>& indices) {
  return std::ranges::all_of(indices, [&](int index) { return IsValidIndex(list, index); });
}

void CheckSizes(const Model& model) {
  if (model.bones.empty()) throw ValidationError{"no bones"};
  if (model.bones.size() > MaxBones) throw ValidationError{"too many bones"};
  if (model.constraints.size() > MaxConstraints) throw ValidationError{"too many constraints"};
  if (model.slots.size() > MaxSlots) throw ValidationError{"too many slots"};
}

void CheckBones(const Model& model) {
  for (std::size_t i = 0; i < model.bones.size(); ++i) {
    const Bone& bone = model.bones[i];
    PartValidator("bone", bone.name)
        .Expect(bone.parent >= -1 && bone.parent < static_cast<int>(i), "comes before its parent");
  }
}

void CheckSlots(const Model& model) {
  for (const Slot& slot : model.slots) {
    const PartValidator validator("slot", slot.name);
    validator.Expect(IsValidIndex(model.bones, slot.bone), "is attached to a bone that isn't there");
    validator.Expect(IsValidIndexOrNone(slot.attachments, slot.setupAttachment),
                     "shows an attachment that isn't there");
  }
}

/// Checks the constraints. A constraint moves bones automatically, for example an arm so that the hand
/// reaches a target.
void CheckConstraints(const Model& model) {
  for (const Constraint& constraint : model.constraints) {
    const PartValidator validator("constraint", constraint.name);
    validator.Expect(AreValidIndices(model.bones, constraint.bones), "moves a bone that isn't there");
    // Path constraints have a slot as their target, all others a bone.
    const bool isPath = std::holds_alternative<PathConstraint>(constraint.kind);
    const bool hasTarget =
        isPath ? IsValidIndex(model.slots, constraint.target) : IsValidIndex(model.bones, constraint.target);
    validator.Expect(hasTarget, "has a target that isn't there");
    if (std::holds_alternative<IkConstraint>(constraint.kind)) {
      const std::size_t boneCount = constraint.bones.size();
      validator.Expect(boneCount == 1 || boneCount == 2, "must have 1 or 2 bones");
    }
  }
}

/// Checks that the vertices of a shape are attached to existing bones, and that its triangles consist of
/// existing vertices. An influence attaches a vertex to one bone.
void CheckShape(const Model& model, const Shape& shape, const PartValidator& validator) {
  const auto hasBone = [&](const Influence& influence) { return IsValidIndex(model.bones, influence.bone); };
  validator.Expect(std::ranges::all_of(shape.influences, hasBone), "is attached to a bone that isn't there");

  const auto& counts = shape.influenceCounts;
  const std::size_t influenceCount = std::accumulate(counts.begin(), counts.end(), std::size_t{});
  validator.Expect(counts.empty() || influenceCount == shape.influences.size(), "has points without bones");

  const std::size_t vertexCount = shape.VertexCount();
  const auto isVertex = [vertexCount](std::uint16_t index) { return index < vertexCount; };
  validator.Expect(vertexCount <= MaxVertices && shape.triangles.size() % 3 == 0 &&
                       std::ranges::all_of(shape.triangles, isVertex),
                   "has triangles with points that aren't there");
}

/// Checks an attachment: the image, clipping polygon or path of a slot.
void CheckAttachment(const Model& model, const Attachment* attachment, const std::string& name) {
  const PartValidator validator("attachment", name);
  validator.Expect(attachment && attachment->shape, "has no shape");
  CheckShape(model, *attachment->shape, validator);
  const std::size_t vertexCount = attachment->shape->VertexCount();
  switch (attachment->kind) {
    case Attachment::Kind::Mesh:
      validator.Expect(attachment->uvs.size() == vertexCount, "needs texture coordinates for each point");
      break;
    case Attachment::Kind::Clipping:
      validator.Expect(vertexCount >= 3 && vertexCount <= MaxClippingVertices,
                       "is a clipping polygon with too few or too many points");
      validator.Expect(IsValidIndexOrNone(model.slots, attachment->lastClipped),
                       "ends clipping at a slot that isn't there");
      break;
    case Attachment::Kind::Path: {
      // A path has three vertices for each point on the curve: the point itself and its two control points.
      validator.Expect(vertexCount >= 6 && vertexCount % 3 == 0, "is a path without curves");
      const std::size_t curveCount = vertexCount / 3 - (attachment->isClosed ? 0 : 1);
      validator.Expect(attachment->hasConstantSpeed || attachment->lengths.size() >= curveCount,
                       "is a path that lacks the lengths of its curves");
      break;
    }
  }
}

/// Checks the skins. A skin provides the attachments, such as images, that the slots of a character show.
void CheckSkins(const Model& model) {
  for (const Skin& skin : model.skins) {
    const PartValidator validator("skin", skin.name);
    for (const Skin::Entry& entry : skin.entries) {
      const bool hasSlot = IsValidIndex(model.slots, entry.slot) &&
                           IsValidIndex(model.slots[entry.slot].attachments, entry.nameIndex);
      validator.Expect(hasSlot, "has an attachment for a slot that isn't there");
      CheckAttachment(model, entry.attachment.get(), model.slots[entry.slot].attachments[entry.nameIndex]);
    }
    validator.Expect(
        AreValidIndices(model.bones, skin.bones) && AreValidIndices(model.constraints, skin.constraints),
        "refers to a bone or constraint that isn't there");
  }
}

void CheckKeys(const auto& keys, const PartValidator& validator) {
  validator.Expect(!keys.empty(), "has a timeline without keys");
  const auto hasFiniteTime = [](const auto& key) { return std::isfinite(key.time); };
  const auto timeOf = [](const auto& key) { return key.time; };
  validator.Expect(std::ranges::all_of(keys, hasFiniteTime) && std::ranges::is_sorted(keys, {}, timeOf),
                   "has keys out of order");
}

/// Checks the timelines of bones, slots or constraints. `parts`: all bones, slots or constraints of the
/// model.
void CheckChannels(const auto& channels, const auto& parts, const PartValidator& validator) {
  for (const auto& channel : channels) {
    validator.Expect(IsValidIndex(parts, channel.index) && channel.property,
                     "animates a part that isn't there");
    CheckKeys(channel.keys, validator);
  }
}

/// Checks the timelines that switch the attachments of slots, for example between two images.
void CheckAttachmentChannels(const Model& model, const Animation& animation, const PartValidator& validator) {
  for (const AttachmentChannel& channel : animation.attachments) {
    validator.Expect(IsValidIndex(model.slots, channel.slot), "changes a slot that isn't there");
    CheckKeys(channel.keys, validator);
    for (const AttachmentChannel::Change& key : channel.keys) {
      validator.Expect(IsValidIndexOrNone(model.slots[channel.slot].attachments, key.attachment),
                       "shows an attachment that isn't there");
    }
  }
}

/// Checks that each draw order contains every slot (layer of the character) exactly once.
void CheckDrawOrders(const Model& model, const Animation& animation, const PartValidator& validator) {
  if (animation.drawOrders.empty()) return;
  CheckKeys(animation.drawOrders, validator);
  const std::size_t slotCount = model.slots.size();
  std::vector<char> isDrawn(slotCount);
  for (const DrawOrder& order : animation.drawOrders) {
    const bool isDefaultOrder = order.slots.empty();
    if (isDefaultOrder) continue;
    std::ranges::fill(isDrawn, false);
    for (const std::uint16_t slot : order.slots) {
      if (slot < slotCount) isDrawn[slot] = true;
    }
    const bool areAllDrawn = std::ranges::all_of(isDrawn, [](bool drawn) { return drawn; });
    validator.Expect(order.slots.size() == slotCount && areAllDrawn, "doesn't draw every slot once");
  }
}

void CheckAnimation(const Model& model, const Animation& animation) {
  const PartValidator validator("animation", animation.name);
  validator.Expect(std::isfinite(animation.duration) && animation.duration >= 0, "has an invalid duration");
  CheckChannels(animation.bones, model.bones, validator);
  CheckChannels(animation.slots, model.slots, validator);
  CheckChannels(animation.constraints, model.constraints, validator);
  CheckAttachmentChannels(model, animation, validator);
  for (const DeformChannel& channel : animation.deforms) {
    validator.Expect(IsValidIndex(model.slots, channel.slot), "changes a slot that isn't there");
    CheckKeys(channel.keys, validator);
  }
  CheckDrawOrders(model, animation, validator);
}

void Check(const Model& model) {
  CheckSizes(model);
  CheckBones(model);
  CheckSlots(model);
  CheckConstraints(model);
  CheckSkins(model);
  for (const Animation& animation : model.animations) CheckAnimation(model, animation);
}

// --- Update order

/// Determines the order in which `Skeleton::Update` computes bones and applies constraints.
///
/// A constraint needs the current transforms of its target and of the bones that it moves. After it has moved
/// them, the transforms of all their descendants are outdated and must be computed again.
class UpdateOrderBuilder {
 public:
  explicit UpdateOrderBuilder(const Model& model) : model(model), isUpToDate(model.bones.size()) {}

  /// Returns the steps in execution order. The bones that a constraint needs are updated before it. Bones
  /// that aren't up to date after the last constraint are updated at the end.
  std::vector<UpdateStep> Build() {
    for (std::size_t i = 0; i < model.constraints.size(); ++i) {
      const Constraint& constraint = model.constraints[i];
      AddTarget(constraint);
      for (const int bone : constraint.bones) AddBone(bone);
      steps.push_back({UpdateStep::Kind::Constraint, static_cast<int>(i)});
      MarkDescendantsOutdated(constraint.bones);
      if (steps.size() > MaxUpdateSteps) throw ValidationError{"too many constraints for so many bones"};
    }
    for (std::size_t i = 0; i < model.bones.size(); ++i) AddBone(static_cast<int>(i));
    return std::move(steps);
  }

 private:
  void AddTarget(const Constraint& constraint) {
    if (std::holds_alternative<PathConstraint>(constraint.kind)) {
      AddPathBones(constraint.target);
    } else {
      AddBone(constraint.target);
    }
  }

  /// Adds the bones of all paths that the slot can show.
  void AddPathBones(int slot) {
    AddBone(model.slots[slot].bone);
    for (const Skin& skin : model.skins) {
      for (const Skin::Entry& entry : skin.entries) {
        if (entry.slot != slot || entry.attachment->kind != Attachment::Kind::Path) continue;
        for (const Influence& influence : entry.attachment->shape->influences) AddBone(influence.bone);
      }
    }
  }

  /// Adds update steps for a bone and its ancestors, parents first. Skips bones that are already up to date.
  void AddBone(int bone) {
    outdatedBones.clear();
    while (bone >= 0 && !isUpToDate[bone]) {
      isUpToDate[bone] = true;
      outdatedBones.push_back(bone);
      bone = model.bones[bone].parent;
    }
    for (const int outdated : std::views::reverse(outdatedBones))
      steps.push_back({UpdateStep::Kind::Bone, outdated});
  }

  /// Marks all descendants of the moved bones, so that their transforms are computed again.
  void MarkDescendantsOutdated(const std::vector<int>& movedBones) {
    std::vector<char> isMoved(model.bones.size());
    for (const int bone : movedBones) isMoved[bone] = true;
    // A single pass is enough, because parents come before their children.
    for (std::size_t i = 0; i < model.bones.size(); ++i) {
      const int parent = model.bones[i].parent;
      if (isMoved[i] || parent < 0 || !isMoved[parent]) continue;
      isMoved[i] = true;
      isUpToDate[i] = false;
    }
  }

  const Model& model;
  std::vector<UpdateStep> steps;
  std::vector<char> isUpToDate;
  /// A buffer for `AddBone`: the bone and its outdated ancestors, from child to parent.
  std::vector<int> outdatedBones;
};

}  // namespace

ErrorMessage Model::FinishLoading() {
  try {
    Check(*this);
    updateSteps = UpdateOrderBuilder(*this).Build();
  } catch (const ValidationError& error) {
    return error.message;
  }
  return {};
}

}  // namespace Plotvane::Skeletons
