#pragma once

#include <deque>
#include <memory>
#include <string>
#include <string_view>
#include <typeindex>
#include <unordered_map>
#include <vector>

#include "base/Fields.h"
#include "storage/Record.h"
#include "storage/ValueType.h"

namespace Plotvane {

/// Runtime description of a record type, so that files can be read and written without knowing the C++ type.
struct RecordType {
  struct Member {
    std::string_view name;
    /// The distance from the start of the record in bytes.
    std::size_t offset;
    const ValueType* type;
    /// Whether the member is declared as a `Property` rather than a `Field`.
    bool property;
  };

  std::string storedName;
  std::size_t size;
  /// The members in the order of their declaration. The members of the base type come first.
  std::vector<Member> members;
  /// Creates a record with default values.
  std::shared_ptr<void> (*create)();
  /// Casts a pointer to a record of this type to a pointer to `Record`. The function pointer is null if the
  /// type doesn't derive from `Record`.
  Record* (*asRecord)(void* record);

  /// Returns the type's name without its namespace and enclosing type.
  std::string_view ShortName() const;
  /// Returns null if there is no member with this name.
  const Member* Find(std::string_view name) const;
  /// Returns the members in the order in which files list them.
  std::vector<const Member*> MembersInSerializationOrder() const;
};

/// The types of records that files can contain. Each folder with such types has a function that registers
/// them.
class RecordTypes {
 public:
  /// Registers a type. `storedName` includes the namespace, and "+" separates a nested type from the
  /// enclosing one.
  template <HasFields T>
  void Add(std::string storedName) {
    RecordType type{.storedName = std::move(storedName),
                    .size = sizeof(T),
                    .members = GetRecordMembers<T>(),
                    .create = []() -> std::shared_ptr<void> { return std::make_shared<T>(); },
                    .asRecord = nullptr};
    if constexpr (std::derived_from<T, Record>) {
      type.asRecord = [](void* record) -> Record* { return static_cast<T*>(record); };
    }
    Add(typeid(T), std::move(type));
  }

  /// Returns null if the type isn't registered.
  const RecordType* Find(std::string_view storedName) const;
  const RecordType* Find(std::type_index type) const;

 private:
  /// Returns the name, offset and type of each member of a record.
  template <HasFields T>
  static std::vector<RecordType::Member> GetRecordMembers() {
    std::vector<RecordType::Member> members;
    // The offset of a member can be determined only on an instance.
    const T sample;
    ForEachField<T>([&]<template <class, class> class FieldOrProperty, class Owner, class Value>(
                        const FieldOrProperty<Owner, Value>& field) {
      const auto* const recordAddress = reinterpret_cast<const char*>(&sample);
      const auto* const memberAddress = reinterpret_cast<const char*>(&(sample.*field.member));
      members.push_back({.name = field.name,
                         .offset = static_cast<std::size_t>(memberAddress - recordAddress),
                         .type = &ValueTypeOf<Value>(),
                         .property = std::is_same_v<FieldOrProperty<Owner, Value>, Property<Owner, Value>>});
    });
    return members;
  }

  void Add(std::type_index index, RecordType type);

  std::deque<RecordType> types;
  std::unordered_map<std::string_view, const RecordType*> byName;
  std::unordered_map<std::type_index, const RecordType*> byType;
};

}  // namespace Plotvane
