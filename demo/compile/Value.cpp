#include "Value.h"

#include <algorithm>
#include <charconv>

namespace Plotvane::Compile {
namespace {

template <class Number>
bool ReadNumber(std::string_view text, void* value) {
  const auto [end, error] =
      std::from_chars(text.data(), text.data() + text.size(), *static_cast<Number*>(value));
  return error == std::errc() && end == text.data() + text.size();
}

}  // namespace

Mistake Mistake::At(const std::filesystem::path& file, int line) const {
  if (hasPlace) return *this;
  Mistake placed(file.string() + ":" + std::to_string(line) + ": " + what());
  placed.hasPlace = true;
  return placed;
}

void Mistakes::Note(const std::function<void()>& action) {
  try {
    action();
  } catch (const Mistake& mistake) {
    // What several pieces share is told once.
    for (const std::string_view line : Split(mistake.what(), '\n')) {
      if (std::ranges::count(noted, line) == 0) noted.emplace_back(line);
    }
  }
}

void Mistakes::Tell() const {
  if (noted.empty()) return;
  std::string all;
  for (const std::string& line : noted) all += (all.empty() ? "" : "\n") + line;
  Mistake told(all);
  told.hasPlace = true;
  throw told;
}

std::string_view NameOf(const RecordType& type) {
  std::string_view name = type.storedName;
  for (const std::string_view start : {"Plotvane.Player.", "Commands.", "Scene2DNodes."}) {
    if (name.starts_with(start)) name.remove_prefix(start.size());
  }
  return name.substr(0, name.find('+'));
}

float Number(std::string_view text) {
  float number = 0;
  if (!ReadNumber<float>(text, &number)) throw Mistake("\"" + std::string(text) + "\" is no number");
  return number;
}

std::vector<std::string_view> Split(std::string_view text, char separator) {
  std::vector<std::string_view> pieces;
  while (true) {
    const auto end = text.find(separator);
    pieces.push_back(Trimmed(text.substr(0, end)));
    if (end == std::string_view::npos) return pieces;
    text.remove_prefix(end + 1);
  }
}

bool SetFromText(const ValueType& type, void* value, std::string_view text, const RecordTypes& types) {
  switch (type.kind) {
    case ValueType::Kind::Bool:
      *static_cast<bool*>(value) = text == "true";
      return text == "true" || text == "false";
    case ValueType::Kind::Int:
      return ReadNumber<int>(text, value);
    case ValueType::Kind::Float:
      return ReadNumber<float>(text, value);
    case ValueType::Kind::Enum:
      for (std::size_t i = 0; i < type.names.size(); ++i) {
        if (type.names[i] != text) continue;
        *static_cast<int*>(value) = static_cast<int>(i);
        return true;
      }
      return false;
    case ValueType::Kind::Text:
      *static_cast<std::string*>(value) = text;
      return true;
    case ValueType::Kind::Optional:
      return SetFromText(*type.element, type.append(value), text, types);
    case ValueType::Kind::List:
      for (const auto piece : Split(text, ',')) {
        if (!SetFromText(*type.element, type.append(value), piece, types)) return false;
      }
      return true;
    case ValueType::Kind::Map:
      for (const auto pair : Split(text, ',')) {
        const auto colon = pair.find(':');
        if (colon == std::string_view::npos) return false;
        const bool set = type.insert(value, [&](void* key, void* element) {
          return SetFromText(*type.key, key, pair.substr(0, colon), types) &&
                 SetFromText(*type.element, element, pair.substr(colon + 1), types);
        });
        if (!set) return false;
      }
      return true;
    case ValueType::Kind::Record: {
      const RecordType* record = types.Find(*type.type);
      const auto pieces = Split(text, ',');
      if (!record || pieces.size() != record->members.size()) return false;
      for (std::size_t i = 0; i < pieces.size(); ++i) {
        const auto& member = record->members[i];
        if (!SetFromText(*member.type, static_cast<char*>(value) + member.offset, pieces[i], types))
          return false;
      }
      return true;
    }
    case ValueType::Kind::Pointer:
    case ValueType::Kind::Any:
      return false;
  }
  return false;
}

void SetMember(const RecordType& type, void* record, std::string_view name, std::string_view text,
               const RecordTypes& types) {
  const RecordType::Member* member = type.Find(name);
  const std::string owner(NameOf(type)), quoted = "\"" + std::string(text) + "\"";
  if (!member) throw Mistake(owner + " has no \"" + std::string(name) + "\"");
  void* value = static_cast<char*>(record) + member->offset;
  using enum ValueType::Kind;
  const ValueType::Kind kind = member->type->kind;
  if (SetFromText(*member->type, value, text, types)) {
    // Some programs count colours up to 255. A little more than 1 is a bright light.
    const bool isColor = kind == Float && (name == "r" || name == "g" || name == "b" || name == "a");
    if (isColor && *static_cast<float*>(value) > 10) throw Mistake("Colours go from 0 to 1, not to 255");
    return;
  }
  std::string known = kind == Bool    ? "; write true or false"
                      : kind == Int   ? "; write a whole number"
                      : kind == Float ? "; write a number, like 1.5"
                      : kind == Map   ? "; write NAME:VALUE"
                                      : "";
  for (const std::string_view each : member->type->names)
    known += (known.empty() ? "; there are " : ", ") + std::string(each);
  throw Mistake(quoted + " does not fit \"" + std::string(name) + "\" of " + owner + known);
}

std::string TextIn(const RecordType& type, const void* record, std::string_view name) {
  const RecordType::Member* member = type.Find(name);
  if (!member || member->type->kind != ValueType::Kind::Text) return "";
  return *reinterpret_cast<const std::string*>(static_cast<const char*>(record) + member->offset);
}

void Visit(const ValueType& type, const void* value, const RecordTypes& types, const Visitor& visitor) {
  if (type.kind == ValueType::Kind::Text) {
    if (visitor.onText) visitor.onText(*static_cast<const std::string*>(value));
  } else if (type.kind == ValueType::Kind::Pointer) {
    const Record* record = type.pointee(value);
    const RecordType* known = record ? types.Find(typeid(*record)) : nullptr;
    if (known) Visit(*known, dynamic_cast<const void*>(record), types, visitor);
  } else if (type.kind == ValueType::Kind::Record) {
    if (const RecordType* known = types.Find(*type.type)) Visit(*known, value, types, visitor);
  } else if (type.forEach) {
    type.forEach(value, [&](const void* key, const void* element) {
      if (type.key) Visit(*type.key, key, types, visitor);
      Visit(*type.element, element, types, visitor);
    });
  }
}

void Visit(const RecordType& type, const void* record, const RecordTypes& types, const Visitor& visitor) {
  if (visitor.onRecord) visitor.onRecord(type, record);
  for (const auto& member : type.members)
    Visit(*member.type, static_cast<const char*>(record) + member.offset, types, visitor);
}

}  // namespace Plotvane::Compile
