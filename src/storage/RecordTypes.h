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

/// A record as files know it.
struct RecordType {
  struct Member {
    std::string_view name;
    /// Bytes from the start of the record.
    std::size_t offset;
    const ValueType* type;
    bool property;
  };

  std::string storedName;
  std::size_t size;
  /// In the order of their declaration, those of the base first.
  std::vector<Member> members;
  /// Makes one with its defaults.
  std::shared_ptr<void> (*create)();
  /// None for a record that is never held by a base.
  Record* (*asRecord)(void* record);

  /// Without namespace and enclosing type.
  std::string_view ShortName() const;
  const Member* Find(std::string_view name) const;
  /// The members in the order in which files list them.
  std::vector<const Member*> FileOrder() const;
};

/// The records that may stand in files. Each folder that has such records registers them in one function.
class RecordTypes {
 public:
  /// The stored name is the full one, with "+" before a nested type.
  template <HasFields T>
  void Add(std::string storedName) {
    RecordType type{.storedName = std::move(storedName),
                    .size = sizeof(T),
                    .members = {},
                    .create = nullptr,
                    .asRecord = nullptr};
    const T sample;
    ForEachField<T>(
        [&]<template <class, class> class Kind, class Owner, class Value>(const Kind<Owner, Value>& field) {
          auto place =
              reinterpret_cast<const char*>(&(sample.*field.member)) - reinterpret_cast<const char*>(&sample);
          type.members.push_back({field.name, static_cast<std::size_t>(place), &ValueTypeOf<Value>(),
                                  std::is_same_v<Kind<Owner, Value>, Property<Owner, Value>>});
        });
    type.create = []() -> std::shared_ptr<void> { return std::make_shared<T>(); };
    if constexpr (std::derived_from<T, Record>) {
      type.asRecord = [](void* record) -> Record* { return static_cast<T*>(record); };
    }
    Add(typeid(T), std::move(type));
  }

  /// None when it is not registered.
  const RecordType* Find(std::string_view storedName) const;
  const RecordType* Find(std::type_index type) const;

 private:
  void Add(std::type_index index, RecordType type);

  std::deque<RecordType> types;
  std::unordered_map<std::string_view, const RecordType*> byName;
  std::unordered_map<std::type_index, const RecordType*> byType;
};

}  // namespace Plotvane
