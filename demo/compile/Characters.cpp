#include "Characters.h"

#include <algorithm>

#include "Letters.h"
#include "Value.h"
#include "nodes/AnimationNode.h"
#include "nodes/DragonbonesAnchorNode.h"
#include "nodes/DragonbonesNode.h"
#include "nodes/DragonbonesSkinNode.h"
#include "nodes/DragonbonesTagsNode.h"
#include "nodes/DragonbonesVariantsNode.h"
#include "nodes/SpineNode.h"
#include "nodes/SpineSkinNode.h"
#include "skeletons/dragonbones/ArmatureFile.h"
#include "skeletons/dragonbones/AtlasFile.h"
#include "skeletons/dragonbones/DragonbonesLoader.h"
#include "skeletons/spine/SpineReader.h"

namespace Plotvane::Compile {
namespace {

using namespace Scene2DNodes;
using Characters = std::vector<Character>;
constexpr auto PictureBeside = &Skeletons::Dragonbones::DragonbonesLoader::ImagePath;

template <class T>
const T* As(const RecordTypes& types, const RecordType& type, const void* record) {
  return types.Find(typeid(T)) == &type ? static_cast<const T*>(record) : nullptr;
}

Skeletons::Dragonbones::AtlasFile ReadAtlas(const std::filesystem::path& folder, const std::string& file) {
  std::string error;
  const auto atlas = Skeletons::Dragonbones::AtlasFile::Read(ReadText(folder, file), error);
  if (!atlas) throw Mistake(file + " can't be read: " + (error.empty() ? "it has no imagePath" : error));
  return *atlas;
}

/// Of a character or of what it puts on.
template <class Node>
auto ReadArmatures(const Node& node, const std::filesystem::path& folder) {
  std::string error;
  const auto file = Skeletons::Dragonbones::ArmatureFile::Read(ReadText(folder, node.path), error);
  if (!file || file->armatures.empty()) throw Mistake(node.path + " can't be read: " + error);
  const auto isThere = [&](const std::string& name) {
    return std::filesystem::is_regular_file(FileAt(folder, name));
  };
  // An atlas that the node names tells its picture from the story's folder on, any other from its own.
  for (const std::string& atlas : node.atlasPaths) {
    const std::string picture = ReadAtlas(folder, atlas).imagePath;
    if (!isThere(picture)) {
      throw Mistake("For atlasPaths, " + atlas + " must name its picture with the folder: \"" +
                    PictureBeside(atlas, picture) + "\", not \"" + picture + "\"");
    }
  }
  if (!node.atlasPaths.empty()) return file;
  const std::string atlas = node.path.substr(0, node.path.rfind("_ske.json")) + "_tex.json";
  if (!isThere(atlas)) throw Mistake(node.path + " needs \"" + atlas + "\", which isn't there");
  const std::string picture = PictureBeside(atlas, ReadAtlas(folder, atlas).imagePath);
  if (!isThere(picture)) throw Mistake(atlas + " needs the picture \"" + picture + "\", which isn't there");
  return file;
}

Skeletons::ModelPtr Read(const DragonbonesNode::Description& node, const std::filesystem::path& folder) {
  const auto file = ReadArmatures(node, folder);
  const auto armature = node.armature ? file->Find(*node.armature) : file->armatures.front();
  if (!armature) throw Mistake(node.path + " has no armature \"" + *node.armature + "\"");
  return armature->model;
}

Skeletons::ModelPtr Read(const SpineNode::Description& node, const std::filesystem::path& folder) {
  const auto atlas = Skeletons::ReadSpineAtlas(ReadText(folder, node.atlasPath));
  if (!atlas) throw Mistake(node.atlasPath + " can't be read: " + atlas.error().message);
  const auto model = Skeletons::ReadSpineSkeleton(ReadText(folder, node.path), *atlas);
  if (!model) throw Mistake(node.path + " can't be read: " + model.error().message);
  return *model;
}

void CheckAnimation(const std::string& name, const Skeletons::ModelPtr& model) {
  if (!name.empty() && !model->FindAnimation(name)) throw Mistake("There is no animation \"" + name + "\"");
}

void CheckSkin(const std::string& name, const Skeletons::ModelPtr& model) {
  if (!name.empty() && model->FindSkin(name) < 0) throw Mistake("There is no skin \"" + name + "\"");
}

void CheckBone(const std::string& name, const Skeletons::ModelPtr& model) {
  if (model->FindBone(name) < 0) throw Mistake("The character has no bone \"" + name + "\"");
}

int FindSlot(const std::string& name, const Skeletons::ModelPtr& model) {
  const int slot = model->FindSlot(name);
  if (slot < 0) throw Mistake("The character has no slot \"" + name + "\"");
  return slot;
}

const Skeletons::ModelPtr& Find(const std::string& id, const Characters& characters) {
  return std::ranges::find(characters, id, &Character::id)->model;
}

/// "eyes:calm,glad": one of these on each slot whose name begins so. A key without a value hides them.
void CheckTags(const DragonbonesTagsNode::Description& node, const Characters& characters) {
  if (characters.empty()) throw Mistake("There is no character beside this");
  const auto& model = node.dragonbonesID ? Find(*node.dragonbonesID, characters) : characters.front().model;
  for (const std::string& slot : node.ignoreSlots) FindSlot(slot, model);
  for (const auto& tag : DragonbonesTagsNode::Parse(node.tags)) {
    std::vector<std::string> shown;
    bool isSlot = false;
    for (const Skeletons::Slot& slot : model->slots) {
      if (!slot.name.starts_with(tag.key)) continue;
      isSlot = true;
      shown.insert(shown.end(), slot.attachments.begin(), slot.attachments.end());
    }
    if (!isSlot) throw Mistake("The character has no slot \"" + tag.key + "\"");
    for (const std::string& value : tag.values) {
      if (std::ranges::none_of(shown, [&](const std::string& name) { return name.find(value) != name.npos; }))
        throw Mistake("The character has no " + tag.key + " \"" + value + "\"");
    }
  }
}

void CheckVariants(const DragonbonesVariantsNode::Description& node, const Characters& characters) {
  const auto& model = Find(node.dragonbonesID, characters);
  for (const auto& [animation, conditions] : node.animations) CheckAnimation(animation, model);
  for (const auto& [name, choices] : node.slots) {
    const int slot = FindSlot(name, model);
    for (const auto& [display, conditions] : choices) {
      if (!display.empty() && std::ranges::count(model->slots[slot].attachments, display) == 0)
        throw Mistake("The character has no " + name + " \"" + display + "\"");
    }
  }
}

}  // namespace

std::optional<Character> ReadCharacter(const RecordTypes& types, const RecordType& type, const void* record,
                                       const std::filesystem::path& folder) {
  if (const auto* node = As<DragonbonesNode::Description>(types, type, record)) {
    const Character character{node->id, Read(*node, folder)};
    CheckAnimation(node->animation, character.model);
    for (const auto& touch : node->interaction) CheckBone(touch.bone, character.model);
    return character;
  }
  if (const auto* node = As<SpineNode::Description>(types, type, record)) {
    const Character character{node->id, Read(*node, folder)};
    CheckAnimation(node->animation, character.model);
    CheckSkin(node->skin, character.model);
    return character;
  }
  if (const auto* clothes = As<DragonbonesSkinNode::Description>(types, type, record))
    ReadArmatures(*clothes, folder);
  return {};
}

std::set<std::string> PicturesOfCharacter(const std::filesystem::path& folder, const std::string& file) {
  std::set<std::string> pictures;
  if (file.ends_with(".json")) {
    std::string error;
    const auto atlas = Skeletons::Dragonbones::AtlasFile::Read(ReadText(folder, file), error);
    if (!atlas) return pictures;
    const std::string beside = PictureBeside(file, atlas->imagePath);
    if (std::filesystem::is_regular_file(FileAt(folder, atlas->imagePath))) pictures.insert(atlas->imagePath);
    if (pictures.empty() || std::filesystem::is_regular_file(FileAt(folder, beside))) pictures.insert(beside);
  } else if (file.ends_with(".atlas")) {
    const auto atlas = Skeletons::ReadSpineAtlas(ReadText(folder, file));
    if (!atlas) throw Mistake(file + " can't be read: " + atlas.error().message);
    for (const auto& page : atlas->pages)
      pictures.insert(file.substr(0, file.rfind('/') + 1) + page->name + ".png");
  }
  return pictures;
}

void CheckUse(const RecordTypes& types, const RecordType& type, const void* record,
              const Characters& characters) {
  if (const auto* tags = As<DragonbonesTagsNode::Description>(types, type, record))
    CheckTags(*tags, characters);
  if (const auto* variants = As<DragonbonesVariantsNode::Description>(types, type, record))
    CheckVariants(*variants, characters);
  if (const auto* animation = As<AnimationNode::Description>(types, type, record))
    CheckAnimation(animation->animation, Find(animation->targetID, characters));
  if (const auto* anchor = As<DragonbonesAnchorNode::Description>(types, type, record))
    CheckBone(anchor->bone, Find(anchor->dragonbonesID, characters));
  if (const auto* skin = As<SpineSkinNode::Description>(types, type, record))
    CheckSkin(skin->skin, Find(skin->spineID, characters));
}

}  // namespace Plotvane::Compile
