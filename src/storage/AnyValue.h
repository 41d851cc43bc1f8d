#pragma once

#include <string>
#include <variant>
#include <vector>

namespace Plotvane {

/// A value of any type, for reading files whose record types the program doesn't know. Null is represented by
/// `std::monostate`.
struct AnyValue {
  struct MapEntry;
  using List = std::vector<AnyValue>;
  /// A dictionary or a record. A record has its stored type name under the key "$type" and then its members
  /// under their names.
  using Map = std::vector<MapEntry>;

  std::variant<std::monostate, int, float, std::string, List, Map> value;

  bool operator==(const AnyValue&) const = default;
};

struct AnyValue::MapEntry {
  AnyValue key, value;
  bool operator==(const MapEntry&) const = default;
};

}  // namespace Plotvane
