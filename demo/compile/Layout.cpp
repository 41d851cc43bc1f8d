#include "Layout.h"

#include <pugixml.hpp>

namespace Plotvane::Compile {
namespace {

/// What a nested element is for is told by its attribute "for" alone, the key in a map of nodes.
constexpr std::string_view KeyAttribute = "for";

class Reader {
 public:
  explicit Reader(const RecordTypes& types) : types(types) {}

  std::shared_ptr<NodeDescription> ReadNode(const pugi::xml_node& element) {
    const std::string name = "Plotvane.Player.Scene2DNodes." + std::string(element.name()) + "+Description";
    const RecordType* type = types.Find(name);
    if (!type) throw Mistake("There is no kind of node \"" + std::string(element.name()) + "\"");
    const std::shared_ptr<void> made = type->create();
    Fill(*type, made.get(), element);
    return std::shared_ptr<NodeDescription>(made, dynamic_cast<NodeDescription*>(type->asRecord(made.get())));
  }

 private:
  void Fill(const RecordType& type, void* record, const pugi::xml_node& element) {
    for (const auto& attribute : element.attributes()) {
      if (attribute.name() != KeyAttribute)
        SetMember(type, record, attribute.name(), attribute.value(), types);
    }
    for (const auto& child : element.children()) AddChild(type, record, child);
  }

  /// Into the member that can hold it: a list or map of nodes, a single node, or a list of records with
  /// nodes.
  void AddChild(const RecordType& type, void* record, const pugi::xml_node& child) {
    for (const auto& member : type.members) {
      void* value = static_cast<char*>(record) + member.offset;
      using Kind = ValueType::Kind;
      const ValueType& held = *member.type;
      if (held.kind == Kind::Pointer) {
        held.point(value, ReadNode(child));
      } else if (held.kind == Kind::List && held.element->kind == Kind::Pointer) {
        held.element->point(held.append(value), ReadNode(child));
      } else if (held.kind == Kind::List && held.element->kind == Kind::Record) {
        Fill(*types.Find(*held.element->type), held.append(value), child);
      } else if (held.kind == Kind::Map && held.element->kind == Kind::Pointer) {
        held.insert(value, [&](void* key, void* node) {
          return SetFromText(*held.key, key, child.attribute(KeyAttribute.data()).value(), types) &&
                 held.element->point(node, ReadNode(child));
        });
      } else {
        continue;
      }
      return;
    }
    throw Mistake("\"" + std::string(child.name()) + "\" has no place in " + type.storedName);
  }

  const RecordTypes& types;
};

}  // namespace

Drama::Scene2DData ReadLayout(const std::filesystem::path& file, const RecordTypes& types) {
  pugi::xml_document document;
  const auto result = document.load_file(file.c_str());
  if (!result) throw Mistake(file.string() + ": " + result.description());
  const auto scene = document.child("scene");
  Drama::Scene2DData data;
  data.width = scene.attribute("width").as_int();
  data.height = scene.attribute("height").as_int();
  Reader reader(types);
  for (const auto& child : scene.children()) {
    if (std::string_view(child.name()) == "layer") {
      data.layers.push_back({child.attribute("name").value(), child.attribute("influence").as_float(1)});
    } else {
      data.descriptions.push_back(reader.ReadNode(child));
    }
  }
  return data;
}

}  // namespace Plotvane::Compile
