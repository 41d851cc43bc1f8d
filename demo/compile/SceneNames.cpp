#include "SceneNames.h"

#include "story/Commands.h"

namespace Plotvane::Compile {
namespace {

using namespace Commands::Scene2D;

std::string Quoted(const std::string& text) {
  return "\"" + text + "\"";
}

/// Those of a list, or the keys of a map.
std::set<std::string> ValuesIn(const RecordType::Member& member, const void* record) {
  std::set<std::string> values;
  member.type->forEach(static_cast<const char*>(record) + member.offset,
                       [&](const void* key, const void* element) {
                         values.insert(*static_cast<const std::string*>(key ? key : element));
                       });
  return values;
}

}  // namespace

SceneNames::SceneNames(const Drama::Scene2DData& layout, const RecordTypes& types) : types(types) {
  for (const auto& layer : layout.layers) layers.insert(layer.name);
  for (const auto& description : layout.descriptions) {
    Thing& thing = things[description->id];
    const auto visit = [&](const RecordType& type, const void* record) {
      CheckLayer(TextIn(type, record, "layer"));
      if (type.storedName.ends_with("AnchorNode+Description"))
        thing.anchors.insert(TextIn(type, record, "id"));
      const std::string variable = TextIn(type, record, "variable"), chooser = TextIn(type, record, "name");
      if (!variable.empty()) thing.variables[variable];
      if (const auto* values = type.Find("values"); values && !chooser.empty())
        thing.variables[chooser].merge(ValuesIn(*values, record));
    };
    Visit(ValueTypeOf<NodeDescriptionPtr>(), &description, types, {visit, {}});
  }
}

void SceneNames::CheckLayer(const std::string& layer) const {
  if (!layer.empty() && !layers.contains(layer)) throw Mistake("There is no layer " + Quoted(layer));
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

void SceneNames::Check(const Command& command, const Objects& objects) const {
  const RecordType& type = *types.Find(typeid(command));
  const void* record = dynamic_cast<const void*>(&command);
  if (const auto* add = dynamic_cast<const AddObject*>(&command)) {
    if (!things.contains(add->descriptionID)) throw Mistake("scene.xml has no " + Quoted(add->descriptionID));
    return;
  }
  CheckLayer(TextIn(type, record, "layer"));
  if (const auto* many = type.Find("layers")) {
    for (const std::string& layer : ValuesIn(*many, record)) CheckLayer(layer);
  }
  const std::string object = TextIn(type, record, "objectID"), target = TextIn(type, record, "targetID"),
                    anchor = TextIn(type, record, "anchor");
  if (!object.empty()) ThingOf(object, objects);
  if (!target.empty() && !ThingOf(target, objects).anchors.contains(anchor) && !anchor.empty())
    throw Mistake(Quoted(target) + " has no anchor " + Quoted(anchor));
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
