#include "Value.h"

#include <charconv>

#include "MessageText.h"

namespace Plotvane::Compile {
namespace {

template <class Number>
bool ParseNumberAs(std::string_view text, void* value) {
  const char* const textEnd = text.data() + text.size();
  const auto [end, error] = std::from_chars(text.data(), textEnd, *static_cast<Number*>(value));
  return error == std::errc() && end == textEnd;
}

/// Returns "; expected ..." for the types that need an explanation.
std::string DescribeExpectedValue(const ValueType& type) {
  switch (type.kind) {
    case ValueType::Kind::Bool:
      return "; expected true or false";
    case ValueType::Kind::Int:
      return "; expected a whole number";
    case ValueType::Kind::Float:
      return "; expected a number, such as 1.5";
    case ValueType::Kind::Map:
      return "; expected NAME:VALUE";
    default:
      break;
  }
  std::string names;
  for (const std::string_view name : type.names)
    names += (names.empty() ? "; expected one of " : ", ") + std::string(name);
  return names;
}

std::vector<std::string> GetFieldNames(const RecordType& type) {
  std::vector<std::string> names;
  for (const RecordType::Member& member : type.members) names.emplace_back(member.name);
  return names;
}

/// Some drawing programs give colors from 0 to 255. Values slightly above 1 are valid: they are bright
/// lights.
void CheckColorRange(std::string_view memberName, float value) {
  constexpr float MaxBrightness = 10;
  const bool isColor = memberName == "r" || memberName == "g" || memberName == "b" || memberName == "a";
  if (isColor && value > MaxBrightness) throw StoryError("colors range from 0 to 1, not to 255");
}

}  // namespace

std::string_view GetWriterName(const RecordType& type) {
  std::string_view name = type.storedName;
  for (const std::string_view prefix : {"Plotvane.Player.", "Commands.", "Scene2DNodes."}) {
    if (name.starts_with(prefix)) name.remove_prefix(prefix.size());
  }
  // Stored names of nodes end with "+Description".
  return name.substr(0, name.find('+'));
}

float ParseNumber(std::string_view text) {
  float number = 0;
  if (!ParseNumberAs<float>(text, &number))
    throw StoryError("expected a number, not \"" + std::string(text) + "\"");
  return number;
}

std::vector<std::string_view> Split(std::string_view text, char separator) {
  std::vector<std::string_view> parts;
  while (true) {
    const auto end = text.find(separator);
    parts.push_back(Trimmed(text.substr(0, end)));
    if (end == std::string_view::npos) return parts;
    text.remove_prefix(end + 1);
  }
}

bool ParseValue(const ValueType& type, void* value, std::string_view text, const RecordTypes& types) {
  switch (type.kind) {
    case ValueType::Kind::Bool:
      *static_cast<bool*>(value) = text == "true";
      return text == "true" || text == "false";
    case ValueType::Kind::Int:
      return ParseNumberAs<int>(text, value);
    case ValueType::Kind::Float:
      return ParseNumberAs<float>(text, value);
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
      return ParseValue(*type.element, type.append(value), text, types);
    case ValueType::Kind::List:
      for (const std::string_view element : Split(text, ',')) {
        if (!ParseValue(*type.element, type.append(value), element, types)) return false;
      }
      return true;
    case ValueType::Kind::Map:
      for (const std::string_view pair : Split(text, ',')) {
        const auto colon = pair.find(':');
        if (colon == std::string_view::npos) return false;
        const bool isInserted = type.insert(value, [&](void* key, void* element) {
          return ParseValue(*type.key, key, pair.substr(0, colon), types) &&
                 ParseValue(*type.element, element, pair.substr(colon + 1), types);
        });
        if (!isInserted) return false;
      }
      return true;
    case ValueType::Kind::Record: {
      const RecordType* record = types.Find(*type.type);
      const auto memberTexts = Split(text, ',');
      if (!record || memberTexts.size() != record->members.size()) return false;
      for (std::size_t i = 0; i < memberTexts.size(); ++i) {
        const auto& member = record->members[i];
        if (!ParseValue(*member.type, static_cast<char*>(value) + member.offset, memberTexts[i], types))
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
  const std::string owner(GetWriterName(type));
  const RecordType::Member* const member = type.Find(name);
  if (!member)
    throw StoryError(owner + " has no field " + Quoted(name) + "; expected " +
                     JoinWithOr(GetFieldNames(type)));
  void* const value = static_cast<char*>(record) + member->offset;
  if (!ParseValue(*member->type, value, text, types)) {
    throw StoryError("invalid value \"" + std::string(text) + "\" for \"" + std::string(name) + "\" of " +
                     owner + DescribeExpectedValue(*member->type));
  }
  if (member->type->kind == ValueType::Kind::Float) CheckColorRange(name, *static_cast<float*>(value));
}

std::string GetTextMember(const RecordType& type, const void* record, std::string_view name) {
  const RecordType::Member* const member = type.Find(name);
  if (!member || member->type->kind != ValueType::Kind::Text) return "";
  return *reinterpret_cast<const std::string*>(static_cast<const char*>(record) + member->offset);
}

void Visit(const ValueType& type, const void* value, const RecordTypes& types, const Visitor& visitor) {
  if (type.kind == ValueType::Kind::Text) {
    if (visitor.onText) visitor.onText(*static_cast<const std::string*>(value));
  } else if (type.kind == ValueType::Kind::Pointer) {
    const Record* record = type.getPointee(value);
    const RecordType* recordType = record ? types.Find(typeid(*record)) : nullptr;
    if (recordType) Visit(*recordType, dynamic_cast<const void*>(record), types, visitor);
  } else if (type.kind == ValueType::Kind::Record) {
    if (const RecordType* recordType = types.Find(*type.type)) Visit(*recordType, value, types, visitor);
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
