#include "SceneNames.h"

#include <algorithm>

#include "nodes/ImageNode.h"
#include "nodes/TextNode.h"
#include "scene/AnchorNode.h"
#include "story/Commands.h"

namespace Plotvane::Compile {
namespace {

using namespace Commands::Scene2D;
using Scene2DNodes::AnchorNode, Scene2DNodes::ImageNode, Scene2DNodes::TextNode;

std::string Quoted(const std::string& text) {
  return "\"" + text + "\"";
}

/// The text itself, those of a list, or the keys of a map.
std::set<std::string> ValuesIn(const RecordType::Member& member, const void* record) {
  std::set<std::string> values;
  if (member.type->kind == ValueType::Kind::Text)
    return {*reinterpret_cast<const std::string*>(static_cast<const char*>(record) + member.offset)};
  member.type->forEach(static_cast<const char*>(record) + member.offset,
                       [&](const void* key, const void* element) {
                         values.insert(*static_cast<const std::string*>(key ? key : element));
                       });
  return values;
}

/// A field in which a node names others of its object, and the kinds of them on which it acts.
struct Reference {
  std::string_view field;
  std::vector<std::string> kinds;
};

/// `nodes` are those of the object, each with its kind.
void CheckReferences(const RecordType& type, const void* record,
                     const std::set<std::pair<std::string, std::string>>& nodes) {
  static const std::vector<Reference> references{{"target", {"ImageNode"}},
                                                 {"targets", {"ImageNode", "TransformNode", "VariantsNode"}},
                                                 {"dragonbonesID", {"DragonbonesNode"}},
                                                 {"spineID", {"SpineNode"}},
                                                 {"targetID", {"SpineNode"}}};
  for (const auto& [field, kinds] : references) {
    const RecordType::Member* member = type.Find(field);
    if (!member) continue;
    for (const std::string& id : ValuesIn(*member, record)) {
      const auto isThere = [&](const std::string& kind) { return nodes.contains({id, kind}); };
      if (std::ranges::none_of(kinds, isThere))
        throw Mistake("Beside this there is no " + kinds.front() + " " + Quoted(id));
    }
  }
}

}  // namespace

SceneNames::SceneNames(const Layout& layout, const RecordTypes& types, const Assets& assets) : types(types) {
  for (const auto& layer : layout.data.layers) layers.push_back(layer.name);
  Mistakes mistakes;
  for (const auto& description : layout.data.descriptions)
    mistakes.Note([&] { AddThing(description, layout, assets); });
  mistakes.Tell();
}

void SceneNames::AddThing(const NodeDescriptionPtr& description, const Layout& layout, const Assets& assets) {
  const auto [place, isNew] = things.try_emplace(description->id);
  Thing& thing = place->second;
  if (!isNew)
    throw Mistake("There are two things " + Quoted(description->id))
        .At(layout.file, layout.lines.at(description.get()));
  const auto forEach = [&](const auto& action) {
    int line = 0;
    const auto visit = [&](const RecordType& type, const void* record) {
      if (const auto node = layout.lines.find(record); node != layout.lines.end()) line = node->second;
      try {
        action(type, record);
      } catch (const Mistake& mistake) {
        throw mistake.At(layout.file, line);
      }
    };
    Visit(ValueTypeOf<NodeDescriptionPtr>(), &description, types, {visit, {}});
  };
  std::set<std::pair<std::string, std::string>> nodes;
  forEach([&](const RecordType& type, const void* record) {
    nodes.emplace(TextIn(type, record, "id"), NameOf(type));
    if (type.Find("layer")) CheckLayer(TextIn(type, record, "layer"));
    if (NameOf(type).starts_with("Image")) {
      const auto& picture = *static_cast<const ImageNode::Description*>(record);
      if (picture.w == 0 || picture.h == 0) throw Mistake("This is never seen: write its size, w and h");
    }
    if (type.storedName.ends_with("AnchorNode+Description")) {
      const bool isFixed = types.Find(typeid(AnchorNode::Description)) == &type;
      thing.anchors[TextIn(type, record, "id")] =
          isFixed ? static_cast<const AnchorNode::Description*>(record)->x : 0;
    }
    const std::string variable = TextIn(type, record, "variable"), chooser = TextIn(type, record, "name");
    if (!variable.empty()) thing.variables[variable];
    if (types.Find(typeid(TextNode::Description)) == &type) thing.texts.insert(variable);
    if (const auto* values = type.Find("values"); values && !chooser.empty())
      thing.variables[chooser].merge(ValuesIn(*values, record));
    if (auto character = ReadCharacter(types, type, record, assets.folder))
      thing.characters.push_back(std::move(*character));
  });
  forEach([&](const RecordType& type, const void* record) {
    CheckReferences(type, record, nodes);
    CheckUse(types, type, record, thing.characters);
  });
}

void SceneNames::CheckLayer(const std::string& layer) const {
  if (layer.empty()) throw Mistake("This needs a layer on which it's seen: layer=NAME");
  if (std::ranges::count(layers, layer) == 0) throw Mistake("There is no layer " + Quoted(layer));
}

const SceneNames::Thing& SceneNames::ThingOf(const std::string& objectID, const Objects& objects) const {
  const auto object = objects.find(objectID);
  if (object == objects.end()) throw Mistake(Quoted(objectID) + " isn't there");
  return things.at(object->second);
}

bool SceneNames::HasVariable(const std::string& objectID, const std::string& name,
                             const Objects& objects) const {
  return objects.contains(objectID) && ThingOf(objectID, objects).variables.contains(name);
}

bool SceneNames::ShowsText(const std::string& objectID, const std::string& variable,
                           const Objects& objects) const {
  return ThingOf(objectID, objects).texts.contains(variable);
}

float SceneNames::AnchorX(const std::string& objectID, const std::string& anchor,
                          const Objects& objects) const {
  const auto& anchors = ThingOf(objectID, objects).anchors;
  const auto found = anchors.find(anchor);
  return found == anchors.end() ? 0 : found->second;
}

void SceneNames::Check(const Command& command, const Objects& objects) const {
  const RecordType& type = *types.Find(typeid(command));
  const void* record = dynamic_cast<const void*>(&command);
  if (const auto* add = dynamic_cast<const AddObject*>(&command)) {
    if (!things.contains(add->descriptionID)) throw Mistake("scene.xml has no " + Quoted(add->descriptionID));
    return;
  }
  if (type.Find("layer")) CheckLayer(TextIn(type, record, "layer"));
  if (const auto* many = type.Find("layers")) {
    for (const std::string& layer : ValuesIn(*many, record)) CheckLayer(layer);
  }
  const auto* nearer = dynamic_cast<const MoveCameraIDS*>(&command);
  if (nearer && nearer->scale != 1)
    throw Mistake(
        "This scale has no effect: the camera comes as near as that of the anchor in scene.xml says");
  const std::string object = TextIn(type, record, "objectID"), target = TextIn(type, record, "targetID"),
                    anchor = TextIn(type, record, "anchor");
  if (!object.empty()) ThingOf(object, objects);
  if (!target.empty() && !ThingOf(target, objects).anchors.contains(anchor) && !anchor.empty())
    throw Mistake(Quoted(target) + " has no anchor " + Quoted(anchor));
  if (const auto* animate = dynamic_cast<const AnimateObject*>(&command);
      animate && !animate->animation.empty()) {
    const auto hasIt = [&](const Character& character) {
      return character.model->FindAnimation(animate->animation) != nullptr;
    };
    if (std::ranges::none_of(ThingOf(object, objects).characters, hasIt))
      throw Mistake(Quoted(object) + " has no animation " + Quoted(animate->animation));
  }
  const auto* set = dynamic_cast<const SetObjectVars*>(&command);
  if (!set) return;
  const Thing& thing = ThingOf(set->objectID, objects);
  for (const auto& [name, value] : set->variables) {
    const auto known = thing.variables.find(name);
    if (known == thing.variables.end() || (!known->second.empty() && !known->second.contains(value)))
      throw Mistake(Quoted(set->objectID) + " has no " + name + " " + Quoted(value));
  }
}

}  // namespace Plotvane::Compile
