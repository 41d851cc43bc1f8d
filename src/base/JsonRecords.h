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

/// Reads described records from JSON text. Keys may differ from the field's name in letter case, unknown ones
/// are passed over, and missing ones leave the field as it is, as `null` does for texts, records and lists. A
/// value of any other kind than the field's makes the whole text unreadable. An enumeration with `NamesOf` is
/// stored by name, where an unknown one counts as the first; others by number.
template <HasFields Record>
std::optional<Record> ReadJson(std::string_view text);

namespace JsonValues {

using Json = nlohmann::json;

inline const Json* FindKey(const Json& object, std::string_view name) {
  const auto exact = object.find(name);
  if (exact != object.end()) return &*exact;
  for (const auto& [key, value] : object.items()) {
    if (EqualsIgnoreCase(key, name)) return &value;
  }
  return nullptr;
}

template <class T>
concept Named = requires {
  T::FromName(std::string_view());
};

template <class T>
bool Read(const Json& json, T& value) {
  if constexpr (std::same_as<T, bool>) {
    if (!json.is_boolean()) return false;
    value = json.get<bool>();
  } else if constexpr (std::floating_point<T>) {
    if (!json.is_number()) return false;
    value = json.get<T>();
    return std::isfinite(value);
  } else if constexpr (requires { NamesOf(T()); }) {
    if (json.is_null()) return true;
    if (!json.is_string()) return false;
    constexpr auto names = NamesOf(T());
    const auto name = std::ranges::find(names, json.get_ref<const std::string&>());
    value = static_cast<T>(name == names.end() ? 0 : name - names.begin());
  } else if constexpr (std::is_enum_v<T>) {
    std::underlying_type_t<T> number{};
    if (!Read(json, number)) return false;
    value = static_cast<T>(number);
  } else if constexpr (std::integral<T>) {
    if (!json.is_number_integer()) return false;
    const bool fits = json.is_number_unsigned() ? std::in_range<T>(json.get<std::uint64_t>())
                                                : std::in_range<T>(json.get<std::int64_t>());
    if (!fits) return false;
    value = json.get<T>();
  } else if (json.is_null()) {
    return true;
  } else if constexpr (std::same_as<T, std::string>) {
    if (!json.is_string()) return false;
    value = json.get<std::string>();
  } else if constexpr (Named<T>) {
    // An empty name stands for the field's usual value.
    if (!json.is_string()) return false;
    const auto& name = json.get_ref<const std::string&>();
    if (!name.empty()) value = T::FromName(name);
  } else if constexpr (HasFields<T>) {
    if (!json.is_object()) return false;
    bool isReadable = true;
    ForEachField<T>([&](const auto& field) {
      const Json* member = isReadable ? FindKey(json, field.name) : nullptr;
      if (member) isReadable = Read(*member, value.*field.member);
    });
    return isReadable;
  } else if constexpr (requires { typename T::mapped_type; }) {
    if (!json.is_object()) return false;
    for (const auto& [key, element] : json.items()) {
      if (!Read(element, value[key])) return false;
    }
  } else {
    if (!json.is_array()) return false;
    for (const Json& element : json) {
      if (!Read(element, value.emplace_back())) return false;
    }
  }
  return true;
}

}  // namespace JsonValues

template <HasFields Record>
std::optional<Record> ReadJson(std::string_view text) {
  const auto json = nlohmann::json::parse(text, nullptr, false);
  Record record;
  if (!json.is_object() || !JsonValues::Read(json, record)) return std::nullopt;
  return record;
}

}  // namespace Plotvane
