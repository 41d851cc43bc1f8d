#include "skeletons/spine/SpineReader.h"

#include <algorithm>
#include <charconv>
#include <exception>
#include <utility>

#include "skeletons/spine/SpineModelBuilder.h"

namespace Plotvane::Skeletons {
namespace {

InheritMode ToInheritMode(const std::string& name) {
  if (name == "onlyTranslation") return InheritMode::Nothing;
  if (name == "noRotationOrReflection") return InheritMode::NoRotation;
  if (name == "noScale") return InheritMode::NoScale;
  if (name == "noScaleOrReflection") return InheritMode::NoScaleOrReflection;
  return InheritMode::All;
}

BlendMode ToBlendMode(const std::string& name) {
  if (name == "additive") return BlendMode::Additive;
  if (name == "multiply") return BlendMode::Multiply;
  if (name == "screen") return BlendMode::Screen;
  return BlendMode::Normal;
}

/// Reads the bones. The position and rotation of a bone are relative to its parent.
void ReadBones(const Json& bones, SpineModelBuilder& builder) {
  for (const Json& json : bones) {
    Bone bone{.name = Text(json, "name"),
              .length = Number(json, "length"),
              .inheritMode = ToInheritMode(Text(json, "transform")),
              .needsSkin = Flag(json, "skin", false),
              .setupPose = {.x = Number(json, "x"),
                            .y = Number(json, "y"),
                            .rotation = Number(json, "rotation"),
                            .scaleX = Number(json, "scaleX", 1),
                            .scaleY = Number(json, "scaleY", 1),
                            .shearX = Number(json, "shearX"),
                            .shearY = Number(json, "shearY")}};
    // A parent always comes earlier in the file.
    if (const Json* parent = Find(json, "parent"))
      bone.parent = FindIndex(builder.bones, parent->get<std::string>());
    builder.bones.try_emplace(bone.name, static_cast<int>(builder.model.bones.size()));
    builder.model.bones.push_back(std::move(bone));
  }
}

/// Reads the slots: the layers of the character, each of which is attached to a bone.
void ReadSlots(const Json& slots, SpineModelBuilder& builder) {
  for (const Json& json : slots) {
    const Color light = ToColor(Text(json, "color", "ffffffff"));
    const Color dark = ToColor(Text(json, "dark", "000000"));
    const int index = static_cast<int>(builder.model.slots.size());
    Slot& slot = builder.model.slots.emplace_back();
    slot.name = Text(json, "name");
    slot.bone = FindIndex(builder.bones, Text(json, "bone"));
    slot.blend = ToBlendMode(Text(json, "blend"));
    slot.setupPose = {light.r, light.g, light.b, light.a, dark.r, dark.g, dark.b};
    builder.slots.try_emplace(slot.name, index);
    builder.attachmentNames.emplace_back();
    if (const Json* attachment = Find(json, "attachment"))
      slot.setupAttachment = builder.FindOrAddAttachmentName(index, attachment->get<std::string>());
  }
}

/// Reads a constraint that moves bones so that their end reaches a target (inverse kinematics).
Constraint ReadIkConstraint(const Json& json, const SpineModelBuilder& builder) {
  ConstraintPose setupPose;
  setupPose.mix = Number(json, "mix", 1);
  setupPose.softness = Number(json, "softness");
  setupPose.bendsPositive = Flag(json, "bendPositive", true);
  setupPose.compresses = Flag(json, "compress", false);
  setupPose.stretches = Flag(json, "stretch", false);
  return {.target = FindIndex(builder.bones, Text(json, "target")),
          .setupPose = setupPose,
          .kind = IkConstraint{.isUniform = Flag(json, "uniform", false)}};
}

/// Reads a constraint that copies the transform of one bone to others.
Constraint ReadTransformConstraint(const Json& json, const SpineModelBuilder& builder) {
  const TransformConstraint constraint{.offset = {.x = Number(json, "x"),
                                                  .y = Number(json, "y"),
                                                  .rotation = Number(json, "rotation"),
                                                  .scaleX = Number(json, "scaleX"),
                                                  .scaleY = Number(json, "scaleY"),
                                                  .shearY = Number(json, "shearY")},
                                       .isLocal = Flag(json, "local", false),
                                       .isRelative = Flag(json, "relative", false)};
  return {.target = FindIndex(builder.bones, Text(json, "target")),
          .setupPose = ReadMixes(json),
          .kind = constraint};
}

/// Reads a constraint that places bones along a path.
Constraint ReadPathConstraint(const Json& json, const SpineModelBuilder& builder) {
  PathConstraint constraint;
  const std::string positionMode = Text(json, "positionMode");
  const std::string spacingMode = Text(json, "spacingMode");
  const std::string rotationMode = Text(json, "rotateMode");
  if (positionMode == "fixed") constraint.positionMode = PathConstraint::Position::Fixed;
  if (spacingMode == "fixed") constraint.spacingMode = PathConstraint::Spacing::Fixed;
  if (spacingMode == "percent") constraint.spacingMode = PathConstraint::Spacing::Percent;
  if (rotationMode == "chain") constraint.rotationMode = PathConstraint::Rotation::Chain;
  if (rotationMode == "chainScale") constraint.rotationMode = PathConstraint::Rotation::ChainScale;
  constraint.rotation = Number(json, "rotation");
  ConstraintPose setupPose = ReadMixes(json);
  setupPose.position = Number(json, "position");
  setupPose.spacing = Number(json, "spacing");
  return {
      .target = FindIndex(builder.slots, Text(json, "target")), .setupPose = setupPose, .kind = constraint};
}

/// A constraint that has been read, but isn't part of the model yet.
struct ParsedConstraint {
  /// Determines when the constraint is applied: all constraints, regardless of kind, are sorted by this
  /// number.
  float order;
  /// The key in `SpineModelBuilder::constraints`.
  std::string kindAndName;
  Constraint constraint;
};

/// Reads all constraints of one kind, such as "ik". `readKind` reads the members that depend on the kind.
void ReadConstraintsOfKind(const Json& file, const std::string& kind,
                           Constraint (*readKind)(const Json&, const SpineModelBuilder&),
                           const SpineModelBuilder& builder, std::vector<ParsedConstraint>& constraints) {
  for (const Json& json : List(file, kind)) {
    Constraint constraint = readKind(json, builder);
    constraint.name = Text(json, "name");
    constraint.needsSkin = Flag(json, "skin", false);
    for (const Json& bone : List(json, "bones"))
      constraint.bones.push_back(FindIndex(builder.bones, bone.get<std::string>()));
    constraints.push_back({Number(json, "order"), kind + constraint.name, std::move(constraint)});
  }
}

/// Reads the constraints of all kinds, and sorts them in the order in which they are applied.
void ReadConstraints(const Json& file, SpineModelBuilder& builder) {
  std::vector<ParsedConstraint> constraints;
  ReadConstraintsOfKind(file, "ik", ReadIkConstraint, builder, constraints);
  ReadConstraintsOfKind(file, "transform", ReadTransformConstraint, builder, constraints);
  ReadConstraintsOfKind(file, "path", ReadPathConstraint, builder, constraints);
  std::ranges::stable_sort(constraints, {}, &ParsedConstraint::order);
  for (ParsedConstraint& entry : constraints) {
    builder.constraints.try_emplace(entry.kindAndName, static_cast<int>(builder.model.constraints.size()));
    builder.model.constraints.push_back(std::move(entry.constraint));
  }
}

Model ReadModel(const Json& file, const SpineAtlas& atlas) {
  if (!file.is_object()) throw FileFormatError("not a JSON object");
  SpineModelBuilder builder{.atlas = atlas};
  // The order matters: each part refers to earlier ones.
  ReadBones(List(file, "bones"), builder);
  ReadSlots(List(file, "slots"), builder);
  ReadConstraints(file, builder);
  ReadSkins(List(file, "skins"), builder);
  for (const auto& [name, animation] : Members(file, "animations").items())
    builder.model.animations.push_back(ReadAnimation(name, animation, builder));
  return std::move(builder.model);
}

}  // namespace

// Reads a color in the form "rrggbb" or "rrggbbaa".
Color ToColor(const std::string& text) {
  const auto readComponent = [&](std::size_t start) {
    const std::size_t end = start + 2;
    // Alpha may be missing.
    if (end > text.size()) return 1.0F;
    int value = 0;
    const auto [parsedEnd, error] = std::from_chars(text.data() + start, text.data() + end, value, 16);
    if (parsedEnd != text.data() + end) throw FileFormatError("\"" + text + "\" is not a color");
    return static_cast<float>(value) / 255;
  };
  return {readComponent(0), readComponent(2), readComponent(4), readComponent(6)};
}

// Reads how strongly a constraint affects the rotation, position, scale and shear of its bones.
ConstraintPose ReadMixes(const Json& object) {
  // Older files have a single number for both x and y, with a different name.
  const auto read = [&](const char* name, const char* olderName) {
    return Number(object, name, Number(object, olderName, 1));
  };
  ConstraintPose pose;
  pose.mixRotate = read("mixRotate", "rotateMix");
  pose.mixX = read("mixX", "translateMix");
  pose.mixY = Number(object, "mixY", pose.mixX);
  pose.mixScaleX = read("mixScaleX", "scaleMix");
  pose.mixScaleY = Number(object, "mixScaleY", pose.mixScaleX);
  pose.mixShearY = read("mixShearY", "shearMix");
  return pose;
}

Result<ModelPtr> ReadSpineSkeleton(std::string_view json, const SpineAtlas& atlas) {
  try {
    auto model = std::make_shared<Model>(ReadModel(Json::parse(json), atlas));
    if (const std::string error = model->FinishLoading(); !error.empty()) return Fail("skeleton: " + error);
    return model;
  } catch (const std::exception& error) {
    return Fail(std::string("skeleton: ") + error.what());
  }
}

}  // namespace Plotvane::Skeletons
