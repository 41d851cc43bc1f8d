#pragma once

#include <string>
#include <variant>
#include <vector>

namespace Plotvane {

/// A value from a file of which nothing is known beforehand.
struct AnyValue {
  using List = std::vector<AnyValue>;
  /// The value at each place belongs to the key there. A record is a map by member name, after the entry
  /// "$type" with its stored name.
  struct Map {
    List keys, values;
    bool operator==(const Map&) const = default;
  };

  std::variant<std::monostate, int, float, std::string, List, Map> value;

  bool operator==(const AnyValue&) const = default;
};

}  // namespace Plotvane
