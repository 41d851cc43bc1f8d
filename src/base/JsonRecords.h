#pragma once

#include <algorithm>
#include <cmath>
#include <concepts>
#include <optional>
#include <string>
#include <string_view>
#include <type_traits>
#include <utility>

#include <nlohmann/json.hpp>

#include "base/Fields.h"
#include "base/Utf.h"

namespace Plotvane {

/// Reads a record from JSON text. Returns no value if the text isn't a JSON object, or if any value doesn't
/// fit its field.
///
/// Keys aren't case-sensitive. Unknown keys are ignored. A field without a key keeps its default, and so does
/// a string, record or list whose value is `null`.
///
/// Enumerations with a `NamesOf` function are stored by name, others as integers. An unknown name is read as
/// the first value.
template <HasFields Record>
std::optional<Record> ReadJson(std::string_view text);

namespace JsonValues {

using Json = nlohmann::json;

/// Returns the value with this key, or null. Ignores case, but prefers an exact match.
inline const Json* FindKey(const Json& object, std::string_view name) {
  const auto exact = object.find(name);
  if (exact != object.end()) return &*exact;
  for (const auto& [key, value] : object.items()) {
    if (EqualsIgnoreCase(key, name)) return &value;
  }
  return nullptr;
}

template <class T>
concept HasFromName = requires {
  T::FromName(std::string_view());
};

/// Reads one value. Returns false if the JSON value has another type or is out of range.
template <class T>
bool Read(const Json& json, T& value);

inline bool ReadBool(const Json& json, bool& value) {
  if (!json.is_boolean()) return false;
  value = json.get<bool>();
  return true;
}

template <std::floating_point T>
bool ReadFloat(const Json& json, T& value) {
  if (!json.is_number()) return false;
  value = json.get<T>();
  return std::isfinite(value);
}

inline bool ReadString(const Json& json, std::string& value) {
  if (!json.is_string()) return false;
  value = json.get<std::string>();
  return true;
}

/// Returns false if the number doesn't fit into the type.
template <std::integral T>
bool ReadInteger(const Json& json, T& value) {
  if (!json.is_number_integer()) return false;
  const bool isInRange = json.is_number_unsigned() ? std::in_range<T>(json.get<std::uint64_t>())
                                                   : std::in_range<T>(json.get<std::int64_t>());
  if (!isInRange) return false;
  value = json.get<T>();
  return true;
}

/// Reads an enumeration value that is stored by name. An unknown name is read as the first value; `null`
/// leaves `value` unchanged.
template <class Enum>
bool ReadEnumName(const Json& json, Enum& value) {
  if (json.is_null()) return true;
  if (!json.is_string()) return false;
  constexpr auto names = NamesOf(Enum());
  const auto name = std::ranges::find(names, json.get_ref<const std::string&>());
  value = static_cast<Enum>(name == names.end() ? 0 : name - names.begin());
  return true;
}

/// Reads an enumeration value that is stored as an integer.
template <class Enum>
bool ReadEnumNumber(const Json& json, Enum& value) {
  std::underlying_type_t<Enum> number{};
  if (!ReadInteger(json, number)) return false;
  value = static_cast<Enum>(number);
  return true;
}

/// Reads a value whose type has a function `FromName`. An empty name leaves `value` unchanged.
template <HasFromName T>
bool ReadFromName(const Json& json, T& value) {
  if (!json.is_string()) return false;
  const auto& name = json.get_ref<const std::string&>();
  if (!name.empty()) value = T::FromName(name);
  return true;
}

/// Reads the fields of a record from a JSON object. A field whose key is missing keeps its default. Returns
/// false if any value doesn't fit its field.
template <HasFields Record>
bool ReadFields(const Json& json, Record& record) {
  if (!json.is_object()) return false;
  bool areAllValid = true;
  ForEachField<Record>([&](const auto& field) {
    const Json* const fieldValue = FindKey(json, field.name);
    const bool isValid = !fieldValue || Read(*fieldValue, record.*field.member);
    areAllValid = areAllValid && isValid;
  });
  return areAllValid;
}

template <class Map>
bool ReadMap(const Json& json, Map& map) {
  if (!json.is_object()) return false;
  for (const auto& [key, element] : json.items()) {
    if (!Read(element, map[key])) return false;
  }
  return true;
}

template <class List>
bool ReadList(const Json& json, List& list) {
  if (!json.is_array()) return false;
  for (const Json& element : json) {
    if (!Read(element, list.emplace_back())) return false;
  }
  return true;
}

// Reads a value with the function for its type.
template <class T>
bool Read(const Json& json, T& value) {
  if constexpr (std::same_as<T, bool>) {
    return ReadBool(json, value);
  } else if constexpr (std::floating_point<T>) {
    return ReadFloat(json, value);
  } else if constexpr (requires { NamesOf(T()); }) {
    return ReadEnumName(json, value);
  } else if constexpr (std::is_enum_v<T>) {
    return ReadEnumNumber(json, value);
  } else if constexpr (std::integral<T>) {
    return ReadInteger(json, value);
  } else {
    // A string, record, map or list keeps its default if the JSON value is `null`.
    if (json.is_null()) return true;
    if constexpr (std::same_as<T, std::string>) {
      return ReadString(json, value);
    } else if constexpr (HasFromName<T>) {
      return ReadFromName(json, value);
    } else if constexpr (HasFields<T>) {
      return ReadFields(json, value);
    } else if constexpr (requires { typename T::mapped_type; }) {
      return ReadMap(json, value);
    } else {
      return ReadList(json, value);
    }
  }
}

}  // namespace JsonValues

template <HasFields Record>
std::optional<Record> ReadJson(std::string_view text) {
  const auto json = nlohmann::json::parse(text, /*cb=*/nullptr, /*allow_exceptions=*/false);
  Record record;
  if (!json.is_object() || !JsonValues::Read(json, record)) return std::nullopt;
  return record;
}

}  // namespace Plotvane
