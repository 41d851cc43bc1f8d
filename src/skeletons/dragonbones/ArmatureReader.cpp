#include "skeletons/dragonbones/ArmatureReader.h"

#include <algorithm>

#include "skeletons/BoneSpace.h"

namespace Plotvane::Skeletons::Dragonbones {
namespace {

BonePose ReadPose(const Json* transform) {
  if (!transform) return {};
  const float rotation = Number(*transform, "skY"), skew = Number(*transform, "skX") - rotation;
  return {.x = Number(*transform, "x"),
          .y = -Number(*transform, "y"),
          .rotation = -rotation,
          .scaleX = Number(*transform, "scX", 1),
          .scaleY = Number(*transform, "scY", 1),
          .shearY = -skew};
}

Affine PlacedBy(const BonePose& pose) {
  Affine placed = Axes(pose);
  placed.x = pose.x;
  placed.y = pose.y;
  return placed;
}

/// Six numbers from `first` on.
Affine ReadMatrix(const std::vector<float>& numbers, std::size_t first) {
  const float* at = numbers.data() + first;
  return {at[0], -at[1], -at[2], at[3], at[4], -at[5]};
}

Inherit ReadInherit(const Json& bone) {
  const bool rotation = Flag(bone, "inheritRotation", true), scale = Flag(bone, "inheritScale", true);
  if (!rotation) return scale ? Inherit::NoRotation : Inherit::Nothing;
  if (scale) return Inherit::All;
  return Flag(bone, "inheritReflection", true) ? Inherit::NoScale : Inherit::NoScaleOrReflection;
}

BlendMode ReadBlendMode(const std::string& name) {
  if (name == "add") return BlendMode::Additive;
  if (name == "multiply") return BlendMode::Multiply;
  if (name == "screen") return BlendMode::Screen;
  return BlendMode::Normal;
}

}  // namespace

SlotPose ReadColor(const Json& color) {
  const auto factor = [&](const char* name) { return Number(color, name, 100) / 100; };
  const auto more = [&](const char* name) { return Number(color, name) / 255; };
  const float r = more("rO"), g = more("gO"), b = more("bO");
  return {.r = factor("rM") + r,
          .g = factor("gM") + g,
          .b = factor("bM") + b,
          .a = factor("aM") + more("aO"),
          .darkR = r,
          .darkG = g,
          .darkB = b};
}

ConstraintPose ReadReach(const Json& reach) {
  // Clockwise is the positive way in the file.
  return {.mix = Number(reach, "weight", 1),
          .bendsPositive = Flag(reach, "bendPositive", true) ? 0.0F : 1.0F};
}

std::shared_ptr<ArmatureModel> ArmatureReader::Read() {
  Expect(rate > 0, "frames have no proper length");
  armature->name = Text(data, "name");
  ReadBones();
  ReadSlots();
  ReadReaches();
  ReadDisplays();
  for (const Json& animation : List(data, "animation")) ReadAnimation(animation);
  const std::string fault = model.Finish();
  Expect(fault.empty(), fault);

  const auto finished = std::make_shared<Model>(std::move(model));
  armature->model = finished;
  const Json& actions = List(data, "defaultActions");
  armature->ownAnimation = finished->FindAnimation(actions.empty() ? "" : Text(actions[0], "gotoAndPlay"));
  if (!armature->ownAnimation && !finished->animations.empty())
    armature->ownAnimation = &finished->animations.front();
  return armature;
}

void ArmatureReader::ReadBones() {
  const Json& bones = List(data, "bone");
  Numbered places;
  for (std::size_t i = 0; i < bones.size(); ++i)
    places.try_emplace(Text(bones[i], "name"), static_cast<int>(i));

  constexpr int unknown = -1, onTheWay = -2;
  boneNumbers.assign(bones.size(), unknown);
  std::vector<int> way;
  for (int i = 0; i < static_cast<int>(bones.size()); ++i) {
    // Up to a bone that has its number, then down again.
    for (int bone = i; boneNumbers[bone] < 0;) {
      Expect(boneNumbers[bone] != onTheWay, "bones are their own parents");
      boneNumbers[bone] = onTheWay;
      way.push_back(bone);
      const std::string parent = Text(bones[bone], "parent");
      if (parent.empty()) break;
      const auto place = places.find(parent);
      Expect(place != places.end(), "bone \"" + parent + "\" isn't there");
      bone = place->second;
    }
    for (; !way.empty(); way.pop_back()) {
      const Json& source = bones[way.back()];
      const std::string parent = Text(source, "parent");
      boneNumbers[way.back()] = static_cast<int>(model.bones.size());
      model.bones.push_back({.name = Text(source, "name"),
                             .parent = parent.empty() ? -1 : boneNumbers[places[parent]],
                             .length = Number(source, "length"),
                             .inherit = ReadInherit(source),
                             .inheritsPosition = Flag(source, "inheritTranslation", true),
                             .setup = ReadPose(Find(source, "transform"))});
    }
  }
  for (const auto& [name, place] : places) boneNames[name] = boneNumbers[place];
}

int ArmatureReader::BoneOf(const Json& object, std::string_view member) const {
  const std::string name = Text(object, member);
  const int bone = NumberOf(name, boneNames);
  Expect(bone >= 0, "bone \"" + name + "\" isn't there");
  return bone;
}

void ArmatureReader::ReadSlots() {
  for (const Json& source : List(data, "slot")) {
    slotNames.try_emplace(Text(source, "name"), static_cast<int>(model.slots.size()));
    Slot& slot = model.slots.emplace_back();
    slot.name = Text(source, "name");
    slot.bone = BoneOf(source, "parent");
    slot.blend = ReadBlendMode(Text(source, "blendMode"));
    if (const Json* color = Find(source, "color")) slot.setup = ReadColor(*color);
    armature->firstDisplays.push_back(Integer(source, "displayIndex"));
  }
}

void ArmatureReader::ReadReaches() {
  for (const Json& source : List(data, "ik")) {
    Constraint& reach = model.constraints.emplace_back();
    reach.name = Text(source, "name");
    reach.target = BoneOf(source, "target");
    const int bone = BoneOf(source, "bone"), parent = model.bones[bone].parent;
    if (Integer(source, "chain") > 0 && parent >= 0) reach.bones.push_back(parent);
    reach.bones.push_back(bone);
    reach.setup = ReadReach(source);
    reach.kind = IkConstraint{};
  }
}

void ArmatureReader::ReadDisplays() {
  armature->displays.resize(model.slots.size());
  const Json& skins = List(data, "skin");
  const Json* skin = skins.empty() ? nullptr : &skins[0];
  for (const Json& candidate : skins) {
    const std::string name = Text(candidate, "name");
    if (!name.empty() && name != "default") continue;
    skin = &candidate;
    break;
  }
  if (!skin) return;
  armature->hasSkin = true;
  model.skins.emplace_back();
  for (const Json& source : List(*skin, "slot")) {
    const int slot = NumberOf(Text(source, "name"), slotNames);
    if (slot < 0 || !armature->displays[slot].empty()) continue;
    for (const Json& shown : List(source, "display")) {
      Display& display = armature->displays[slot].emplace_back();
      display.name = Text(shown, "name");
      display.source = Text(shown, "path", display.name);
      display.placed = PlacedBy(ReadPose(Find(shown, "transform")));
      const Json* pivot = Find(shown, "pivot");
      if (pivot) display.pivot = {Number(*pivot, "x", 0.5F), Number(*pivot, "y", 0.5F)};
      model.slots[slot].attachments.push_back(display.name);

      const std::string type = Text(shown, "type", "image");
      if (type == "image") display.kind = Display::Kind::Picture;
      if (type == "armature") display.kind = Display::Kind::Armature;
      if (type == "mesh" && !Find(shown, "share")) ReadMesh(shown, slot, display);
    }
    ShareMeshes(List(source, "display"), slot);
  }
}

void ArmatureReader::ReadMesh(const Json& source, int slot, Display& display) {
  const std::vector<float> points = Numbers(source, "vertices"), uvs = Numbers(source, "uvs");
  Expect(points.size() % 2 == 0 && uvs.size() == points.size(), "a mesh has points without a picture");
  const auto mesh = std::make_shared<Attachment>();
  const auto shape = std::make_shared<Shape>();
  mesh->name = display.name;
  mesh->shape = shape;
  mesh->deformId = static_cast<int>(meshSpaces.size());
  for (std::size_t i = 0; i < uvs.size(); i += 2) mesh->uvs.push_back({uvs[i], 1 - uvs[i + 1]});
  for (const float corner : Numbers(source, "triangles")) {
    Expect(corner >= 0 && corner < static_cast<float>(mesh->uvs.size()) && corner < 65'536,
           "a mesh has triangles of points that aren't there");
    shape->triangles.push_back(static_cast<std::uint16_t>(corner));
  }

  std::map<int, Affine>& spaces = meshSpaces.emplace_back();
  const auto pointAt = [&](std::size_t i) { return Vec2{points[2 * i], -points[2 * i + 1]}; };
  const std::vector<float> weights = Numbers(source, "weights");
  if (weights.empty()) {
    const int bone = model.slots[slot].bone;
    spaces[bone] = display.placed;
    for (std::size_t i = 0; i < mesh->uvs.size(); ++i)
      shape->influences.push_back({bone, 1, display.placed.Apply(pointAt(i))});
  } else {
    const std::vector<float> slotPose = Numbers(source, "slotPose"), bonePose = Numbers(source, "bonePose");
    Expect(slotPose.size() == 6 && bonePose.size() % 7 == 0, "a mesh doesn't say where its bones were");
    const auto boneAt = [&](float number) {
      Expect(number >= 0 && number < static_cast<float>(boneNumbers.size()),
             "a mesh hangs on a bone that isn't there");
      return boneNumbers[static_cast<std::size_t>(number)];
    };
    for (std::size_t i = 0; i < bonePose.size(); i += 7) {
      const std::optional<Affine> toBone = ReadMatrix(bonePose, i + 1).Inverse();
      Expect(toBone.has_value(), "a mesh hangs on a bone without size");
      spaces[boneAt(bonePose[i])] = *toBone * ReadMatrix(slotPose, 0);
    }
    std::size_t next = 0;
    const auto take = [&] {
      Expect(next < weights.size(), "a mesh has points without bones");
      return weights[next++];
    };
    for (std::size_t i = 0; i < mesh->uvs.size(); ++i) {
      const float count = take();
      Expect(count >= 0 && count <= 65'535, "a mesh has points without bones");
      shape->influenceCounts.push_back(static_cast<std::uint16_t>(count));
      for (int left = shape->influenceCounts.back(); left > 0; --left) {
        const int bone = boneAt(take());
        const auto space = spaces.find(bone);
        Expect(space != spaces.end(), "a mesh doesn't say where its bones were");
        shape->influences.push_back({bone, take(), space->second.Apply(pointAt(i))});
      }
    }
  }
  display.kind = Display::Kind::Mesh;
  display.mesh = mesh;
  model.skins[0].entries.push_back({slot, static_cast<int>(model.slots[slot].attachments.size()) - 1, mesh});
}

void ArmatureReader::ShareMeshes(const Json& sources, int slot) {
  std::vector<Display>& displays = armature->displays[slot];
  for (std::size_t i = 0; i < displays.size(); ++i) {
    if (Text(sources[i], "type") != "mesh" || !Find(sources[i], "share")) continue;
    const std::string name = Text(sources[i], "share");
    const auto shared = std::ranges::find_if(
        displays, [&](const Display& other) { return other.mesh && other.name == name; });
    Expect(shared != displays.end(), "mesh \"" + name + "\" isn't there");
    const auto mesh = std::make_shared<Attachment>(*shared->mesh);
    mesh->name = displays[i].name;
    if (!Flag(sources[i], "inheritDeform", true)) {
      mesh->deformId = static_cast<int>(meshSpaces.size());
      meshSpaces.push_back(meshSpaces[shared->mesh->deformId]);
    }
    displays[i].kind = Display::Kind::Mesh;
    displays[i].mesh = mesh;
    model.skins[0].entries.push_back({slot, static_cast<int>(i), mesh});
  }
}

void ArmatureReader::Count(std::size_t numbers) {
  constexpr std::size_t most = 10'000'000;
  counted += numbers;
  Expect(counted <= most, "animations are too large");
}

}  // namespace Plotvane::Skeletons::Dragonbones
