#pragma once

#include <concepts>
#include <functional>
#include <memory>
#include <optional>
#include <span>
#include <string>
#include <string_view>
#include <type_traits>
#include <typeinfo>
#include <utility>
#include <vector>

#include "base/Fields.h"
#include "storage/AnyValue.h"
#include "storage/Record.h"

namespace Plotvane {

/// Runtime description of the type of a stored value, so that files can be read and written without knowing
/// the C++ type. The functions access a value through a pointer to it.
struct ValueType {
  enum class Kind { Bool, Int, Float, Enum, Text, List, Map, Optional, Record, Pointer, Any };

  Kind kind;
  /// The type's name, for error messages.
  std::string_view name;
  std::size_t size;
  const std::type_info* type;

  /// For enumerations: the names of the values, starting with value 0.
  std::span<const std::string_view> names = {};
  /// For maps: the type of the keys.
  const ValueType* key = nullptr;
  /// For lists, maps and optional values: the type of the elements.
  const ValueType* element = nullptr;

  // Each function is null for the kinds of values that it doesn't apply to.

  /// Makes a text, list, map, optional value or pointer empty.
  void (*clear)(void* value) = nullptr;
  /// Appends an element to a list, or creates the value of an optional. Returns the new element.
  void* (*append)(void* value) = nullptr;
  /// Adds an entry to a map. `fill` sets the key and the value. Adds nothing and returns false if `fill`
  /// returns false or the map already has the key.
  bool (*insert)(void* map, const std::function<bool(void* key, void* value)>& fill) = nullptr;
  /// Returns the number of elements of a list, map or optional value.
  std::size_t (*count)(const void* value) = nullptr;
  /// Calls `visit` for each element of a list, map or optional value. The key is null except for maps.
  void (*forEach)(const void* value,
                  const std::function<void(const void* key, const void* element)>& visit) = nullptr;
  /// Makes `pointer` point to the record. Returns false if the record has the wrong type.
  bool (*setPointee)(void* pointer, std::shared_ptr<Record> record) = nullptr;
  /// Returns the record that a pointer points to, or null.
  const Record* (*getPointee)(const void* pointer) = nullptr;
};

template <class T>
const ValueType& ValueTypeOf();

namespace ValueTypes {

template <class T>
concept Enumeration = std::is_enum_v<T>;
template <class T>
concept MapLike = requires {
  typename T::mapped_type;
};
template <class T>
concept ListLike = std::same_as<T, std::vector<typename T::value_type>>;
template <class T>
concept OptionalLike = std::same_as<T, std::optional<typename T::value_type>>;
template <class T>
concept PointerLike = std::same_as<T, std::shared_ptr<typename T::element_type>>;

template <class T>
void Clear(void* value) {
  *static_cast<T*>(value) = T();
}

/// Describes a type such as `std::map<std::string, int>`, and sets the functions that access its entries.
template <MapLike Map>
void DescribeMap(ValueType& type) {
  type.kind = ValueType::Kind::Map;
  type.name = "Dictionary";
  type.key = &ValueTypeOf<typename Map::key_type>();
  type.element = &ValueTypeOf<typename Map::mapped_type>();
  type.clear = Clear<Map>;
  type.insert = [](void* map, const auto& fill) {
    typename Map::key_type key{};
    typename Map::mapped_type value{};
    if (!fill(&key, &value)) return false;
    return static_cast<Map*>(map)->try_emplace(std::move(key), std::move(value)).second;
  };
  type.count = [](const void* map) { return static_cast<const Map*>(map)->size(); };
  type.forEach = [](const void* map, const auto& visit) {
    for (const auto& [key, value] : *static_cast<const Map*>(map)) visit(&key, &value);
  };
}

/// Describes a type such as `std::vector<int>`, and sets the functions that access its elements.
template <ListLike List>
void DescribeList(ValueType& type) {
  type.kind = ValueType::Kind::List;
  type.name = "List";
  type.element = &ValueTypeOf<typename List::value_type>();
  type.clear = Clear<List>;
  type.append = [](void* list) -> void* { return &static_cast<List*>(list)->emplace_back(); };
  type.count = [](const void* list) { return static_cast<const List*>(list)->size(); };
  type.forEach = [](const void* list, const auto& visit) {
    for (const auto& element : *static_cast<const List*>(list)) visit(nullptr, &element);
  };
}

/// Describes a type such as `std::optional<int>`, which is accessed like a list with at most one element.
template <OptionalLike Optional>
void DescribeOptional(ValueType& type) {
  type.kind = ValueType::Kind::Optional;
  type.element = &ValueTypeOf<typename Optional::value_type>();
  type.clear = Clear<Optional>;
  type.append = [](void* optional) -> void* { return &static_cast<Optional*>(optional)->emplace(); };
  type.count = [](const void* optional) {
    return std::size_t{static_cast<const Optional*>(optional)->has_value()};
  };
  type.forEach = [](const void* optional, const auto& visit) {
    if (const Optional& value = *static_cast<const Optional*>(optional)) visit(nullptr, &*value);
  };
}

/// Describes a type such as `std::shared_ptr<Command>`. It can point to any record that derives from
/// `Command`.
template <PointerLike Pointer>
void DescribePointer(ValueType& type) {
  using Pointee = typename Pointer::element_type;
  static_assert(std::derived_from<Pointee, Record>);
  type.kind = ValueType::Kind::Pointer;
  type.name = "Record";
  type.clear = Clear<Pointer>;
  type.setPointee = [](void* pointer, std::shared_ptr<Record> record) {
    auto pointee = std::dynamic_pointer_cast<Pointee>(std::move(record));
    if (!pointee) return false;
    *static_cast<Pointer*>(pointer) = std::move(pointee);
    return true;
  };
  type.getPointee = [](const void* pointer) -> const Record* {
    return static_cast<const Pointer*>(pointer)->get();
  };
}

/// Returns the description of a C++ type whose values can be stored in files.
template <class T>
ValueType Describe() {
  using Kind = ValueType::Kind;
  ValueType type{.kind = Kind::Record, .name = {}, .size = sizeof(T), .type = &typeid(T)};
  if constexpr (std::same_as<T, bool>) {
    type.kind = Kind::Bool;
    type.name = "Boolean";
  } else if constexpr (std::same_as<T, int>) {
    type.kind = Kind::Int;
    type.name = "Int32";
  } else if constexpr (std::same_as<T, float>) {
    type.kind = Kind::Float;
    type.name = "Single";
  } else if constexpr (Enumeration<T>) {
    static_assert(sizeof(T) == sizeof(int));
    static constexpr auto names = NamesOf(T());
    type.kind = Kind::Enum;
    type.name = "Enum";
    type.names = names;
  } else if constexpr (std::same_as<T, std::string>) {
    type.kind = Kind::Text;
    type.name = "String";
    type.clear = Clear<T>;
  } else if constexpr (std::same_as<T, AnyValue>) {
    type.kind = Kind::Any;
    type.clear = Clear<T>;
  } else if constexpr (MapLike<T>) {
    DescribeMap<T>(type);
  } else if constexpr (ListLike<T>) {
    DescribeList<T>(type);
  } else if constexpr (OptionalLike<T>) {
    DescribeOptional<T>(type);
  } else if constexpr (PointerLike<T>) {
    DescribePointer<T>(type);
  } else {
    static_assert(HasFields<T>, "files can't store values of this type");
  }
  return type;
}

}  // namespace ValueTypes

template <class T>
const ValueType& ValueTypeOf() {
  static const ValueType type = ValueTypes::Describe<T>();
  return type;
}

}  // namespace Plotvane
