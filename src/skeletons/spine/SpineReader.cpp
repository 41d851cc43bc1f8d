#include "skeletons/spine/SpineReader.h"

#include <algorithm>
#include <charconv>
#include <exception>
#include <utility>

#include "skeletons/spine/SpineDraft.h"

namespace Plotvane::Skeletons {
namespace {

Inherit InheritOf(const std::string& name) {
  if (name == "onlyTranslation") return Inherit::Nothing;
  if (name == "noRotationOrReflection") return Inherit::NoRotation;
  if (name == "noScale") return Inherit::NoScale;
  if (name == "noScaleOrReflection") return Inherit::NoScaleOrReflection;
  return Inherit::All;
}

BlendMode BlendOf(const std::string& name) {
  if (name == "additive") return BlendMode::Additive;
  if (name == "multiply") return BlendMode::Multiply;
  if (name == "screen") return BlendMode::Screen;
  return BlendMode::Normal;
}

void ReadBones(const Json& bones, SpineDraft& draft) {
  for (const Json& bone : bones) {
    Bone added{
        .name = Text(bone, "name"),
        .length = Number(bone, "length"),
        .inherit = InheritOf(Text(bone, "transform")),
        .needsSkin = Flag(bone, "skin", false),
        .setup = {Number(bone, "x"), Number(bone, "y"), Number(bone, "rotation"), Number(bone, "scaleX", 1),
                  Number(bone, "scaleY", 1), Number(bone, "shearX"), Number(bone, "shearY")}};
    if (const Json* parent = Find(bone, "parent"))
      added.parent = Find(draft.bones, parent->get<std::string>());
    draft.bones.try_emplace(added.name, static_cast<int>(draft.model.bones.size()));
    draft.model.bones.push_back(std::move(added));
  }
}

void ReadSlots(const Json& slots, SpineDraft& draft) {
  for (const Json& slot : slots) {
    const Color color = ToColor(Text(slot, "color", "ffffffff")),
                dark = ToColor(Text(slot, "dark", "000000"));
    const int number = static_cast<int>(draft.model.slots.size());
    draft.model.slots.push_back({.name = Text(slot, "name"),
                                 .bone = Find(draft.bones, Text(slot, "bone")),
                                 .blend = BlendOf(Text(slot, "blend")),
                                 .setup = {color.r, color.g, color.b, color.a, dark.r, dark.g, dark.b}});
    draft.slots.try_emplace(draft.model.slots.back().name, number);
    draft.attachments.emplace_back();
    if (const Json* shown = Find(slot, "attachment"))
      draft.model.slots.back().setupAttachment = draft.NameAttachment(number, shown->get<std::string>());
  }
}

Constraint ReadReach(const Json& ik, const SpineDraft& draft) {
  ConstraintPose setup;
  setup.mix = Number(ik, "mix", 1);
  setup.softness = Number(ik, "softness");
  setup.bendsPositive = Flag(ik, "bendPositive", true);
  setup.compresses = Flag(ik, "compress", false);
  setup.stretches = Flag(ik, "stretch", false);
  return {.target = Find(draft.bones, Text(ik, "target")),
          .setup = setup,
          .kind = IkConstraint{Flag(ik, "uniform", false)}};
}

Constraint ReadFollow(const Json& transform, const SpineDraft& draft) {
  TransformConstraint follow;
  follow.offset = {.x = Number(transform, "x"),
                   .y = Number(transform, "y"),
                   .rotation = Number(transform, "rotation"),
                   .scaleX = Number(transform, "scaleX"),
                   .scaleY = Number(transform, "scaleY"),
                   .shearY = Number(transform, "shearY")};
  follow.isLocal = Flag(transform, "local", false);
  follow.isRelative = Flag(transform, "relative", false);
  return {
      .target = Find(draft.bones, Text(transform, "target")), .setup = ReadMixes(transform), .kind = follow};
}

Constraint ReadAlongPath(const Json& path, const SpineDraft& draft) {
  PathConstraint along;
  const std::string position = Text(path, "positionMode"), spacing = Text(path, "spacingMode"),
                    rotation = Text(path, "rotateMode");
  if (position == "fixed") along.positionMode = PathConstraint::Position::Fixed;
  if (spacing == "fixed") along.spacingMode = PathConstraint::Spacing::Fixed;
  if (spacing == "percent") along.spacingMode = PathConstraint::Spacing::Percent;
  if (rotation == "chain") along.rotationMode = PathConstraint::Rotation::Chain;
  if (rotation == "chainScale") along.rotationMode = PathConstraint::Rotation::ChainScale;
  along.rotation = Number(path, "rotation");
  ConstraintPose setup = ReadMixes(path);
  setup.position = Number(path, "position");
  setup.spacing = Number(path, "spacing");
  return {.target = Find(draft.slots, Text(path, "target")), .setup = setup, .kind = along};
}

/// All kinds together, in the order in which they work.
void ReadConstraints(const Json& file, SpineDraft& draft) {
  struct Entry {
    float order;
    std::string key;
    Constraint constraint;
  };
  std::vector<Entry> entries;
  const auto read = [&](const char* kind, auto&& readKind) {
    for (const Json& json : List(file, kind)) {
      Constraint constraint = readKind(json, draft);
      constraint.name = Text(json, "name");
      constraint.needsSkin = Flag(json, "skin", false);
      for (const Json& bone : List(json, "bones"))
        constraint.bones.push_back(Find(draft.bones, bone.get<std::string>()));
      entries.push_back({Number(json, "order"), kind + constraint.name, std::move(constraint)});
    }
  };
  read("ik", ReadReach);
  read("transform", ReadFollow);
  read("path", ReadAlongPath);
  std::ranges::stable_sort(entries, {}, &Entry::order);
  for (Entry& entry : entries) {
    draft.constraints.try_emplace(entry.key, static_cast<int>(draft.model.constraints.size()));
    draft.model.constraints.push_back(std::move(entry.constraint));
  }
}

Model Read(const Json& file, const SpineAtlas& atlas) {
  if (!file.is_object()) throw FileFormatError("not a JSON object");
  SpineDraft draft{.atlas = atlas};
  ReadBones(List(file, "bones"), draft);
  ReadSlots(List(file, "slots"), draft);
  ReadConstraints(file, draft);
  ReadSkins(List(file, "skins"), draft);
  for (const auto& [name, animation] : Members(file, "animations").items())
    draft.model.animations.push_back(ReadAnimation(name, animation, draft));
  return std::move(draft.model);
}

}  // namespace

Color ToColor(const std::string& text) {
  const auto part = [&](std::size_t at) {
    if (at + 2 > text.size()) return 1.0F;
    int value = 0;
    const auto [end, error] = std::from_chars(text.data() + at, text.data() + at + 2, value, 16);
    if (end != text.data() + at + 2) throw FileFormatError("\"" + text + "\" is no colour");
    return static_cast<float>(value) / 255;
  };
  return {part(0), part(2), part(4), part(6)};
}

ConstraintPose ReadMixes(const Json& constraint) {
  // Files of earlier versions have one number for x and y, under another name.
  const auto mix = [&](const char* name, const char* before, float otherwise) {
    return Number(constraint, name, Number(constraint, before, otherwise));
  };
  ConstraintPose pose;
  pose.mixRotate = mix("mixRotate", "rotateMix", 1);
  pose.mixX = mix("mixX", "translateMix", 1);
  pose.mixY = Number(constraint, "mixY", pose.mixX);
  pose.mixScaleX = mix("mixScaleX", "scaleMix", 1);
  pose.mixScaleY = Number(constraint, "mixScaleY", pose.mixScaleX);
  pose.mixShearY = mix("mixShearY", "shearMix", 1);
  return pose;
}

Result<ModelPtr> ReadSpineSkeleton(std::string_view json, const SpineAtlas& atlas) {
  try {
    auto model = std::make_shared<Model>(Read(Json::parse(json), atlas));
    if (const std::string fault = model->Finish(); !fault.empty()) return Fail("skeleton: " + fault);
    return model;
  } catch (const std::exception& fault) {
    return Fail(std::string("skeleton: ") + fault.what());
  }
}

}  // namespace Plotvane::Skeletons
