#include "SceneNames.h"

#include <algorithm>
#include <functional>
#include <ranges>

#include "MessageText.h"
#include "nodes/ImageNode.h"
#include "nodes/TextNode.h"
#include "scene/AnchorNode.h"
#include "story/Commands.h"

namespace Plotvane::Compile {
namespace {

using Commands::Scene2D::AnimateObject, Commands::Scene2D::MoveCameraIDS, Commands::Scene2D::SetObjectVars;
using Scene2DNodes::AnchorNode, Scene2DNodes::ImageNode, Scene2DNodes::TextNode;

/// Returns a text member's value, the elements of a list or the keys of a map.
std::set<std::string> GetTexts(const RecordType::Member& member, const void* record) {
  const void* const value = static_cast<const char*>(record) + member.offset;
  if (member.type->kind == ValueType::Kind::Text) return {*static_cast<const std::string*>(value)};
  std::set<std::string> texts;
  member.type->forEach(value, [&](const void* key, const void* element) {
    texts.insert(*static_cast<const std::string*>(key ? key : element));
  });
  return texts;
}

/// Calls `action` for all nodes of an object, and for the records in them. Errors get the line of the
/// innermost node.
void ForEachRecord(const NodeDescriptionPtr& object, const Layout& layout, const RecordTypes& types,
                   const std::function<void(const RecordType& type, const void* record)>& action) {
  int line = 0;
  const auto visit = [&](const RecordType& type, const void* record) {
    const auto node = layout.lines.find(record);
    if (node != layout.lines.end()) line = node->second;
    try {
      action(type, record);
    } catch (const StoryError& error) {
      throw error.WithLocation(layout.file, line);
    }
  };
  Visit(ValueTypeOf<NodeDescriptionPtr>(), &object, types, {.onRecord = visit, .onText = {}});
}

/// The id and type of each node in an object.
using NodeTypes = std::set<std::pair<std::string, std::string>>;

/// A field in which a node names other nodes of the same object.
struct NodeReference {
  std::string_view field;
  /// The types of nodes that it can name.
  std::vector<std::string> types;
};

/// Throws if a node names another one that isn't in the same object. `nodes` are those of the object.
void CheckNodeReferences(const RecordType& type, const void* record, const NodeTypes& nodes) {
  static const std::vector<NodeReference> references{
      {"target", {"ImageNode"}},
      {"targets", {"ImageNode", "TransformNode", "VariantsNode"}},
      {"dragonbonesID", {"DragonbonesNode"}},
      {"spineID", {"SpineNode"}},
      {"targetID", {"SpineNode"}}};
  for (const NodeReference& reference : references) {
    const RecordType::Member* const member = type.Find(reference.field);
    if (!member) continue;
    for (const std::string& id : GetTexts(*member, record)) {
      const auto hasNodeOfType = [&](const std::string& nodeType) { return nodes.contains({id, nodeType}); };
      if (std::ranges::any_of(reference.types, hasNodeOfType)) continue;
      throw StoryError("this object has no " + JoinWithOr(reference.types) + " with id " + Quoted(id));
    }
  }
}

}  // namespace

SceneNames::SceneNames(const Layout& layout, const RecordTypes& types, const Assets& assets) : types(types) {
  for (const auto& layer : layout.data.layers) layers.push_back(layer.name);
  ErrorCollector errors;
  for (const NodeDescriptionPtr& description : layout.data.descriptions)
    errors.Run([&] { AddNamesOfObject(description, layout, assets); });
  errors.ThrowIfAny();
}

// Adds the names in an object of scene.xml, and checks the nodes of which it consists.
void SceneNames::AddNamesOfObject(const NodeDescriptionPtr& description, const Layout& layout,
                                  const Assets& assets) {
  const auto [entry, isNew] = objectNames.try_emplace(description->id);
  if (!isNew) {
    throw StoryError("duplicate id " + Quoted(description->id))
        .WithLocation(layout.file, layout.lines.at(description.get()));
  }
  ObjectNames& names = entry->second;

  NodeTypes nodes;
  ForEachRecord(description, layout, types, [&](const RecordType& type, const void* record) {
    nodes.emplace(GetTextMember(type, record, "id"), GetWriterName(type));
    CheckIsVisible(type, record);
    AddNamesOfNode(type, record, assets, names);
  });
  // Nodes can refer to later ones, so that references can only be checked now.
  ForEachRecord(description, layout, types, [&](const RecordType& type, const void* record) {
    CheckNodeReferences(type, record, nodes);
    CheckCharacterReferences(types, type, record, names.characters);
  });
}

// Throws if the node lacks a layer or, as an image, its size.
void SceneNames::CheckIsVisible(const RecordType& type, const void* record) const {
  if (type.Find("layer")) CheckLayer(GetTextMember(type, record, "layer"));
  if (!GetWriterName(type).starts_with("Image")) return;
  const auto& image = *static_cast<const ImageNode::Description*>(record);
  if (image.w == 0 || image.h == 0) throw StoryError("this image is invisible without its size: add w and h");
}

// Adds the anchor, variable or character that a node of the object defines, if any.
void SceneNames::AddNamesOfNode(const RecordType& type, const void* record, const Assets& assets,
                                ObjectNames& names) const {
  const bool isAnchor = type.storedName.ends_with("AnchorNode+Description");
  if (isAnchor) {
    const bool isFixed = types.Find(typeid(AnchorNode::Description)) == &type;
    const float x = isFixed ? static_cast<const AnchorNode::Description*>(record)->x : 0;
    names.anchors[GetTextMember(type, record, "id")] = x;
  }

  const std::string variable = GetTextMember(type, record, "variable");
  if (!variable.empty()) names.variables.try_emplace(variable);
  const bool isText = types.Find(typeid(TextNode::Description)) == &type;
  if (isText) names.textVariables.insert(variable);
  // A node that shows one of several variants, depending on the variable in `name`.
  const RecordType::Member* const variants = type.Find("values");
  const std::string variantsVariable = GetTextMember(type, record, "name");
  if (variants && !variantsVariable.empty())
    names.variables[variantsVariable].merge(GetTexts(*variants, record));

  if (auto character = ReadCharacter(types, type, record, assets.folder))
    names.characters.push_back(std::move(*character));
}

void SceneNames::CheckLayer(const std::string& layer) const {
  if (layer.empty()) throw StoryError("missing layer: add layer=NAME");
  if (std::ranges::count(layers, layer) == 0)
    throw StoryError("unknown layer " + Quoted(layer) + "; expected " + JoinWithOr(layers));
}

// Returns the names that an object in the scene defines. Throws if the object isn't in the scene.
const SceneNames::ObjectNames& SceneNames::GetNames(const std::string& objectID,
                                                    const SceneObjects& objects) const {
  const auto object = objects.find(objectID);
  if (object == objects.end())
    throw StoryError("object " + Quoted(objectID) + " isn't in the scene at this point" +
                     SuggestName(objectID, std::views::keys(objects)));
  return objectNames.at(object->second);
}

bool SceneNames::HasVariable(const std::string& objectID, const std::string& name,
                             const SceneObjects& objects) const {
  return objects.contains(objectID) && GetNames(objectID, objects).variables.contains(name);
}

bool SceneNames::IsTextVariable(const std::string& objectID, const std::string& name,
                                const SceneObjects& objects) const {
  return GetNames(objectID, objects).textVariables.contains(name);
}

float SceneNames::GetAnchorX(const std::string& objectID, const std::string& anchor,
                             const SceneObjects& objects) const {
  const auto& anchors = GetNames(objectID, objects).anchors;
  const auto found = anchors.find(anchor);
  return found == anchors.end() ? 0 : found->second;
}

// Throws if the command names something that doesn't exist: the engine would ignore the command. `objects`
// are those in the scene at this point.
void SceneNames::CheckCommand(const Command& command, const SceneObjects& objects) const {
  if (const auto* add = dynamic_cast<const Commands::Scene2D::AddObject*>(&command))
    return CheckObjectExists(add->descriptionID);

  const RecordType& type = *types.Find(typeid(command));
  const void* const record = dynamic_cast<const void*>(&command);
  if (type.Find("layer")) CheckLayer(GetTextMember(type, record, "layer"));
  if (const RecordType::Member* const member = type.Find("layers")) {
    for (const std::string& layer : GetTexts(*member, record)) CheckLayer(layer);
  }

  const std::string objectID = GetTextMember(type, record, "objectID");
  const std::string targetID = GetTextMember(type, record, "targetID");
  const std::string anchor = GetTextMember(type, record, "anchor");
  if (!objectID.empty()) GetNames(objectID, objects);
  if (!targetID.empty()) GetNames(targetID, objects);
  if (!targetID.empty() && !anchor.empty()) CheckAnchor(targetID, anchor, objects);

  if (const auto* animate = dynamic_cast<const AnimateObject*>(&command))
    CheckAnimation(objectID, animate->animation, objects);
  if (const auto* set = dynamic_cast<const SetObjectVars*>(&command))
    CheckVariables(objectID, set->variables, objects);
  const auto* zoom = dynamic_cast<const MoveCameraIDS*>(&command);
  if (zoom && zoom->scale != 1)
    throw StoryError("scale has no effect here; set the scale of the anchor in scene.xml instead");
}

// Throws if scene.xml has no object with this id.
void SceneNames::CheckObjectExists(const std::string& descriptionID) const {
  if (objectNames.contains(descriptionID)) return;
  throw StoryError("scene.xml has no object " + Quoted(descriptionID) +
                   SuggestName(descriptionID, std::views::keys(objectNames)));
}

void SceneNames::CheckAnchor(const std::string& objectID, const std::string& anchor,
                             const SceneObjects& objects) const {
  const auto& anchors = GetNames(objectID, objects).anchors;
  if (anchors.contains(anchor)) return;
  throw StoryError(Quoted(objectID) + " has no anchor " + Quoted(anchor) +
                   SuggestName(anchor, std::views::keys(anchors)));
}

// Throws if none of the characters in the object has the animation.
void SceneNames::CheckAnimation(const std::string& objectID, const std::string& animation,
                                const SceneObjects& objects) const {
  if (animation.empty()) return;
  std::set<std::string> names;
  for (const Character& character : GetNames(objectID, objects).characters) {
    for (const Skeletons::Animation& each : character.model->animations) names.insert(each.name);
  }
  if (names.contains(animation)) return;
  throw StoryError(Quoted(objectID) + " has no animation " + Quoted(animation) +
                   (names.empty() ? "" : "; expected " + JoinWithOr(names)));
}

// Throws if the object has no such variables, or if they can't have these values.
void SceneNames::CheckVariables(const std::string& objectID, const std::map<std::string, std::string>& values,
                                const SceneObjects& objects) const {
  const ObjectNames& names = GetNames(objectID, objects);
  for (const auto& [name, value] : values) {
    const auto variable = names.variables.find(name);
    const bool isKnown = variable != names.variables.end();
    const std::set<std::string> validValues = isKnown ? variable->second : std::set<std::string>();
    if (isKnown && (validValues.empty() || validValues.contains(value))) continue;
    throw StoryError(Quoted(objectID) + " has no " + name + " " + Quoted(value) +
                     (isKnown ? "; expected " + JoinWithOr(validValues) : ""));
  }
}

}  // namespace Plotvane::Compile
