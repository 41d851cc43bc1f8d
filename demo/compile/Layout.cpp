#include "Layout.h"

#include <algorithm>
#include <fstream>

#include <pugixml.hpp>

#include "Letters.h"

namespace Plotvane::Compile {
namespace {

/// What a nested element is for is told by its attribute "for" alone, the key in a map of nodes.
constexpr std::string_view KeyAttribute = "for";

using namespace std::string_literals;

/// In plain letters, but for what readers see.
std::string WithPlainWords(std::string_view file) {
  constexpr std::string_view text = " text=\"";
  std::string plain;
  while (!file.empty()) {
    const std::size_t begin = std::min(file.find(text), file.size());
    const std::size_t end = std::min(file.find('"', begin + text.size()), file.size());
    plain += Plain(file.substr(0, begin)) + Composed(file.substr(begin, end - begin));
    file.remove_prefix(end);
  }
  return plain;
}

class Reader {
 public:
  Reader(const std::filesystem::path& file, const RecordTypes& types, const Assets& assets)
      : file(file), types(types), assets(assets) {
    std::ifstream in(file);
    if (!in) throw Mistake(file.string() + " can't be read");
    text.assign(std::istreambuf_iterator<char>(in), {});
    if (SanitizeUtf8(text) == text) text = WithPlainWords(text);
    const auto result = document.load_buffer(text.data(), text.size());
    if (!result) throw Mistake(result.description()).At(file, LineAt(result.offset));
  }

  pugi::xml_node Scene() const {
    const pugi::xml_node scene = document.child("scene");
    if (scene.attribute("width").as_int() <= 0 || scene.attribute("height").as_int() <= 0)
      throw Mistake("Write: <scene width=\"720\" height=\"1280\">").At(file, LineAt(scene.offset_debug()));
    return scene;
  }

  std::shared_ptr<NodeDescription> ReadNode(const pugi::xml_node& element) {
    return At(element, [&] { return MakeNode(element); });
  }

  LayerDescription ReadLayer(const pugi::xml_node& element) {
    return At(element, [&] {
      LayerDescription layer;
      Fill(*types.Find(typeid(layer)), &layer, element);
      return layer;
    });
  }

  std::map<const void*, int> lines;

 private:
  int LineAt(std::ptrdiff_t offset) const {
    return 1 + static_cast<int>(std::count(text.begin(), text.begin() + offset, '\n'));
  }

  /// Mistakes are told with the element's place.
  template <class Action>
  std::invoke_result_t<Action> At(const pugi::xml_node& element, const Action& action) {
    try {
      return action();
    } catch (const Mistake& mistake) {
      throw mistake.At(file, LineAt(element.offset_debug()));
    }
  }

  std::shared_ptr<NodeDescription> MakeNode(const pugi::xml_node& element) {
    const std::string name = "Plotvane.Player.Scene2DNodes." + std::string(element.name()) + "+Description";
    const RecordType* type = types.Find(name);
    if (!type)
      throw Mistake("There is no kind of node \"" +
                    std::string(Trimmed(element.name() + ""s + element.value())) + "\"");
    const std::shared_ptr<void> made = type->create();
    lines[made.get()] = LineAt(element.offset_debug());
    Fill(*type, made.get(), element);
    assets.FilesOf(*type, made.get());
    return std::shared_ptr<NodeDescription>(made, dynamic_cast<NodeDescription*>(type->asRecord(made.get())));
  }

  void Fill(const RecordType& type, void* record, const pugi::xml_node& element) {
    for (const auto& attribute : element.attributes()) {
      if (attribute.name() != KeyAttribute)
        SetMember(type, record, attribute.name(), attribute.value(), types);
    }
    for (const auto& child : element.children()) AddChild(type, record, child);
  }

  /// Into the member that bears its name, or else the first one that holds nodes or records with nodes.
  void AddChild(const RecordType& type, void* record, const pugi::xml_node& child) {
    const RecordType::Member* member = type.Find(child.name());
    if (!member) {
      const auto found =
          std::ranges::find_if(type.members, [](auto& each) { return HoldsNodes(*each.type); });
      if (found == type.members.end())
        throw Mistake("\"" + std::string(child.name()) + "\" has no place in " + std::string(NameOf(type)));
      member = &*found;
    }
    Add(*member->type, static_cast<char*>(record) + member->offset, child);
  }

  static bool HoldsNodes(const ValueType& type) {
    using enum ValueType::Kind;
    const auto isNode = [](const ValueType& held) { return held.kind == Pointer || held.kind == Record; };
    return type.kind == Pointer || ((type.kind == List || type.kind == Map) && isNode(*type.element));
  }

  /// As a single node, or as one more entry of a list or map.
  void Add(const ValueType& type, void* value, const pugi::xml_node& element) {
    using enum ValueType::Kind;
    if (type.kind == List) {
      Read(*type.element, type.append(value), element);
    } else if (type.kind == Map) {
      if (!element.attribute(KeyAttribute.data()))
        throw Mistake("This is never seen: it doesn't say what it is for=\"...\"");
      type.insert(value, [&](void* key, void* entry) {
        Read(*type.element, entry, element);
        return SetFromText(*type.key, key, element.attribute(KeyAttribute.data()).value(), types);
      });
    } else {
      Read(type, value, element);
    }
  }

  void Read(const ValueType& type, void* value, const pugi::xml_node& element) {
    using enum ValueType::Kind;
    if (type.kind == Pointer) {
      type.point(value, ReadNode(element));
    } else if (type.kind == Record) {
      Fill(*types.Find(*type.type), value, element);
    } else {
      for (const auto& child : element.children()) Add(type, value, child);
    }
  }

  const std::filesystem::path& file;
  const RecordTypes& types;
  const Assets& assets;
  std::string text;
  pugi::xml_document document;
};

}  // namespace

Layout ReadLayout(const std::filesystem::path& file, const RecordTypes& types, const Assets& assets) {
  Reader reader(file, types, assets);
  const auto scene = reader.Scene();
  Layout layout{.file = file};
  layout.data.width = scene.attribute("width").as_int();
  layout.data.height = scene.attribute("height").as_int();
  Mistakes mistakes;
  for (const auto& child : scene.children()) {
    mistakes.Note([&] {
      if (std::string_view(child.name()) == "layer") {
        layout.data.layers.push_back(reader.ReadLayer(child));
      } else {
        layout.data.descriptions.push_back(reader.ReadNode(child));
      }
    });
  }
  mistakes.Tell();
  layout.lines = std::move(reader.lines);
  return layout;
}

}  // namespace Plotvane::Compile
