#pragma once

#include <string_view>

namespace Plotvane {

/// A record that is held through a pointer to one of its bases: a list of commands holds many kinds.
struct Record {
  Record() = default;
  Record(const Record&) = default;
  Record& operator=(const Record&) = default;
  virtual ~Record() = default;
};

/// A stored member like `Field` that files list after the fields.
template <class Record, class Value>
struct Property {
  std::string_view name;
  Value Record::*member;
};
template <class Record, class Value>
Property(std::string_view, Value Record::*) -> Property<Record, Value>;

}  // namespace Plotvane
