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

/// How files see the type of a stored value, and how code that knows nothing else of the type reaches into
/// it.
struct ValueType {
  enum class Kind { Bool, Int, Float, Enum, Text, List, Map, Optional, Record, Pointer, Any };

  Kind kind;
  /// For messages.
  std::string_view name;
  std::size_t size;
  const std::type_info* type;

  /// Of an enumeration, from value 0 on.
  std::span<const std::string_view> names = {};
  /// Of lists, maps and optional values.
  const ValueType* key = nullptr;
  const ValueType* element = nullptr;

  /// Makes a text, list, map, optional value or pointer empty.
  void (*clear)(void* value) = nullptr;
  /// Adds a new element at the end of a list, or the value to an optional one.
  void* (*append)(void* value) = nullptr;
  /// Has `fill` fill a new key and value; false when it answers false or the key is in the map already.
  bool (*insert)(void* map, const std::function<bool(void* key, void* value)>& fill) = nullptr;
  std::size_t (*count)(const void* value) = nullptr;
  /// Visits elements; only those of a map have keys.
  void (*forEach)(const void* value,
                  const std::function<void(const void* key, const void* element)>& visit) = nullptr;
  /// False when the record is not of the pointer's type.
  bool (*point)(void* pointer, std::shared_ptr<Record> record) = nullptr;
  const Record* (*pointee)(const void* pointer) = nullptr;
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

template <class T>
ValueType Make() {
  using Kind = ValueType::Kind;
  ValueType made{.kind = Kind::Record, .name = {}, .size = sizeof(T), .type = &typeid(T)};
  if constexpr (std::same_as<T, bool>) {
    made.kind = Kind::Bool;
    made.name = "Boolean";
  } else if constexpr (std::same_as<T, int>) {
    made.kind = Kind::Int;
    made.name = "Int32";
  } else if constexpr (std::same_as<T, float>) {
    made.kind = Kind::Float;
    made.name = "Single";
  } else if constexpr (Enumeration<T>) {
    static_assert(sizeof(T) == sizeof(int));
    static constexpr auto names = NamesOf(T());
    made.kind = Kind::Enum;
    made.name = "Enum";
    made.names = names;
  } else if constexpr (std::same_as<T, std::string>) {
    made.kind = Kind::Text;
    made.name = "String";
    made.clear = Clear<T>;
  } else if constexpr (std::same_as<T, AnyValue>) {
    made.kind = Kind::Any;
    made.clear = Clear<T>;
  } else if constexpr (MapLike<T>) {
    made.kind = Kind::Map;
    made.name = "Dictionary";
    made.key = &ValueTypeOf<typename T::key_type>();
    made.element = &ValueTypeOf<typename T::mapped_type>();
    made.clear = Clear<T>;
    made.insert = [](void* map, const auto& fill) {
      typename T::key_type key{};
      typename T::mapped_type value{};
      return fill(&key, &value) && static_cast<T*>(map)->try_emplace(std::move(key), std::move(value)).second;
    };
    made.count = [](const void* map) { return static_cast<const T*>(map)->size(); };
    made.forEach = [](const void* map, const auto& visit) {
      for (const auto& [key, value] : *static_cast<const T*>(map)) visit(&key, &value);
    };
  } else if constexpr (ListLike<T>) {
    made.kind = Kind::List;
    made.name = "List";
    made.element = &ValueTypeOf<typename T::value_type>();
    made.clear = Clear<T>;
    made.append = [](void* list) -> void* { return &static_cast<T*>(list)->emplace_back(); };
    made.count = [](const void* list) { return static_cast<const T*>(list)->size(); };
    made.forEach = [](const void* list, const auto& visit) {
      for (const auto& element : *static_cast<const T*>(list)) visit(nullptr, &element);
    };
  } else if constexpr (OptionalLike<T>) {
    made.kind = Kind::Optional;
    made.element = &ValueTypeOf<typename T::value_type>();
    made.clear = Clear<T>;
    made.append = [](void* optional) -> void* { return &static_cast<T*>(optional)->emplace(); };
    made.count = [](const void* optional) {
      return std::size_t{static_cast<const T*>(optional)->has_value()};
    };
    made.forEach = [](const void* optional, const auto& visit) {
      if (const T& value = *static_cast<const T*>(optional)) visit(nullptr, &*value);
    };
  } else if constexpr (PointerLike<T>) {
    static_assert(std::derived_from<typename T::element_type, Record>);
    made.kind = Kind::Pointer;
    made.name = "Record";
    made.clear = Clear<T>;
    made.point = [](void* pointer, std::shared_ptr<Record> record) {
      auto cast = std::dynamic_pointer_cast<typename T::element_type>(std::move(record));
      if (!cast) return false;
      *static_cast<T*>(pointer) = std::move(cast);
      return true;
    };
    made.pointee = [](const void* pointer) -> const Record* { return static_cast<const T*>(pointer)->get(); };
  } else {
    static_assert(HasFields<T>, "a stored value of this type has no place in files");
  }
  return made;
}

}  // namespace ValueTypes

template <class T>
const ValueType& ValueTypeOf() {
  static const ValueType type = ValueTypes::Make<T>();
  return type;
}

}  // namespace Plotvane
