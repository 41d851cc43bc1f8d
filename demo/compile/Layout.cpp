#include "Layout.h"

#include <algorithm>
#include <fstream>

#include <pugixml.hpp>

#include "Letters.h"
#include "SourceFiles.h"

namespace Plotvane::Compile {
namespace {

/// Name of the attribute that gives the key of a node in a map. It isn't a member of the node itself.
constexpr const char* KeyAttribute = "for";

/// Nodes are read recursively: without a limit, a malicious story could overflow the stack.
constexpr int MaxNesting = 100;

bool IsNestedTooDeep(pugi::xml_node element) {
  int depth = 0;
  for (; element && depth <= MaxNesting; element = element.parent()) ++depth;
  return depth > MaxNesting;
}

/// Normalizes names and other values. Texts that players see, in attributes such as text="Closed !", keep
/// their special spaces.
std::string NormalizeXml(std::string_view xml) {
  constexpr std::string_view textAttribute = " text=\"";
  std::string result;
  while (!xml.empty()) {
    const std::size_t textBegin = std::min(xml.find(textAttribute), xml.size());
    const std::size_t textEnd = std::min(xml.find('"', textBegin + textAttribute.size()), xml.size());
    result += Plain(xml.substr(0, textBegin));
    result += ComposeAccents(xml.substr(textBegin, textEnd - textBegin));
    xml.remove_prefix(textEnd);
  }
  return result;
}

class LayoutReader {
 public:
  LayoutReader(const std::filesystem::path& file, const RecordTypes& types, const Assets& assets)
      : file(file), types(types), assets(assets) {}

  /// Throws the errors of all elements at once.
  Layout Read() {
    ParseDocument();
    const pugi::xml_node scene = document.child("scene");
    layout.file = file;
    layout.data.width = scene.attribute("width").as_int();
    layout.data.height = scene.attribute("height").as_int();
    if (layout.data.width <= 0 || layout.data.height <= 0) {
      throw StoryError("the file must begin with <scene width=\"720\" height=\"1280\">")
          .WithLocation(file, GetLine(scene.offset_debug()));
    }
    for (const pugi::xml_node& element : scene.children()) errors.Run([&] { ReadLayerOrObject(element); });
    errors.ThrowIfAny();
    return std::move(layout);
  }

 private:
  /// Reads the file into `text` and `document`. `text` is kept to find the lines of elements.
  void ParseDocument() {
    std::ifstream in = OpenSourceFile(file);
    text.assign(std::istreambuf_iterator<char>(in), {});
    const bool isUtf8 = SanitizeUtf8(text) == text;
    if (isUtf8) text = NormalizeXml(text);
    const auto result = document.load_buffer(text.data(), text.size());
    if (!result)
      throw StoryError(std::string("invalid XML: ") + result.description())
          .WithLocation(file, GetLine(result.offset));
  }

  int GetLine(std::ptrdiff_t offset) const {
    // pugixml gives a missing element the offset -1.
    const auto end = text.begin() + std::max<std::ptrdiff_t>(offset, 0);
    return 1 + static_cast<int>(std::count(text.begin(), end, '\n'));
  }

  /// Reads a child of <scene>.
  void ReadLayerOrObject(const pugi::xml_node& element) {
    if (std::string_view(element.name()) != "layer") {
      layout.data.descriptions.push_back(ReadNode(element));
      return;
    }
    LayerDescription& layer = layout.data.layers.emplace_back();
    LocateErrors(element, [&] { ReadMembers(*types.Find(typeid(layer)), &layer, element); });
  }

  /// Runs `action`. Errors that it throws get the location of the element.
  template <class Action>
  void LocateErrors(const pugi::xml_node& element, const Action& action) {
    try {
      action();
    } catch (const StoryError& error) {
      throw error.WithLocation(file, GetLine(element.offset_debug()));
    }
  }

  /// Runs `action` and stores its errors, so that those of the next elements are found, too.
  template <class Action>
  void CollectErrorsAt(const pugi::xml_node& element, const Action& action) {
    errors.Run([&] { LocateErrors(element, action); });
  }

  std::shared_ptr<NodeDescription> ReadNode(const pugi::xml_node& element) {
    std::shared_ptr<NodeDescription> node;
    LocateErrors(element, [&] { node = CreateNode(element); });
    return node;
  }

  /// Creates the node that an element such as <ImageNode> describes, with its child nodes.
  std::shared_ptr<NodeDescription> CreateNode(const pugi::xml_node& element) {
    if (IsNestedTooDeep(element)) throw StoryError("too many nested elements");
    const std::string typeName = element.name();
    const RecordType* const type = types.Find("Plotvane.Player.Scene2DNodes." + typeName + "+Description");
    if (!type) {
      // Text between elements has a value, but no name.
      const std::string name(Trimmed(typeName + element.value()));
      throw StoryError("unknown element \"" + name + "\"; expected a layer, or a node such as ImageNode");
    }
    const std::shared_ptr<void> record = type->create();
    layout.lines[record.get()] = GetLine(element.offset_debug());
    const std::size_t previousErrors = errors.Count();
    ReadMembers(*type, record.get(), element);
    // This also checks the files of child nodes. Don't report their errors twice.
    if (errors.Count() == previousErrors) assets.GetFiles(*type, record.get());
    return {record, dynamic_cast<NodeDescription*>(type->asRecord(record.get()))};
  }

  /// Sets the members of a record from the attributes and child elements with the same names.
  void ReadMembers(const RecordType& type, void* record, const pugi::xml_node& element) {
    for (const pugi::xml_attribute& attribute : element.attributes()) {
      if (std::string_view(attribute.name()) == KeyAttribute) continue;
      CollectErrorsAt(element, [&] { SetMember(type, record, attribute.name(), attribute.value(), types); });
    }
    for (const pugi::xml_node& child : element.children()) {
      CollectErrorsAt(child, [&] {
        const RecordType::Member& member = FindMemberFor(child, type);
        AddToMember(*member.type, static_cast<char*>(record) + member.offset, child);
      });
    }
  }

  /// Returns the member that has the name of the child element, or else the first one that can hold nodes.
  static const RecordType::Member& FindMemberFor(const pugi::xml_node& child, const RecordType& type) {
    if (const RecordType::Member* const member = type.Find(child.name())) return *member;
    for (const RecordType::Member& member : type.members) {
      if (CanHoldNodes(*member.type)) return member;
    }
    throw StoryError("\"" + std::string(child.name()) + "\" isn't allowed in " +
                     std::string(GetWriterName(type)));
  }

  static bool CanHoldNodes(const ValueType& type) {
    using enum ValueType::Kind;
    if (type.kind == List || type.kind == Map)
      return type.element->kind == Pointer || type.element->kind == Record;
    return type.kind == Pointer;
  }

  /// Reads the element into a member. Lists and maps get a new entry.
  void AddToMember(const ValueType& type, void* value, const pugi::xml_node& element) {
    if (type.kind == ValueType::Kind::List) {
      ReadValue(*type.element, type.append(value), element);
    } else if (type.kind == ValueType::Kind::Map) {
      AddToMap(type, value, element);
    } else {
      ReadValue(type, value, element);
    }
  }

  /// Adds an entry to a map of nodes, whose key is in the attribute `for`.
  void AddToMap(const ValueType& type, void* map, const pugi::xml_node& element) {
    const pugi::xml_attribute keyAttribute = element.attribute(KeyAttribute);
    if (!keyAttribute) throw StoryError("missing attribute \"for\"; without it this element is never shown");
    type.insert(map, [&](void* key, void* value) {
      ReadValue(*type.element, value, element);
      return ParseValue(*type.key, key, keyAttribute.value(), types);
    });
  }

  void ReadValue(const ValueType& type, void* value, const pugi::xml_node& element) {
    if (type.kind == ValueType::Kind::Pointer) {
      type.setPointee(value, ReadNode(element));
    } else if (type.kind == ValueType::Kind::Record) {
      ReadMembers(*types.Find(*type.type), value, element);
    } else {
      for (const pugi::xml_node& child : element.children()) AddToMember(type, value, child);
    }
  }

  const std::filesystem::path& file;
  const RecordTypes& types;
  const Assets& assets;
  std::string text;
  pugi::xml_document document;
  Layout layout;
  ErrorCollector errors;
};

}  // namespace

Layout ReadLayout(const std::filesystem::path& file, const RecordTypes& types, const Assets& assets) {
  return LayoutReader(file, types, assets).Read();
}

}  // namespace Plotvane::Compile
