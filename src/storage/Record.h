#pragma once

#include <string_view>

namespace Plotvane {

/// Base class of polymorphic records, which are stored through pointers. For example, a list of commands
/// contains records of many types.
struct Record {
  Record() = default;
  Record(const Record&) = default;
  Record& operator=(const Record&) = default;
  virtual ~Record() = default;
};

/// Describes a serialized member, like `Field`. Files contain a record's fields first, and then its
/// properties.
template <class Record, class Value>
struct Property {
  std::string_view name;
  Value Record::*member;
};
template <class Record, class Value>
Property(std::string_view, Value Record::*) -> Property<Record, Value>;

}  // namespace Plotvane
