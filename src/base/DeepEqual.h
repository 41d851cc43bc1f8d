#pragma once

#include <algorithm>
#include <ranges>

#include "base/Fields.h"

namespace Plotvane {

/// Whether two values are equal. Compares lists, maps and optional values element by element, and records
/// (see `HasFields`) field by field. `areEqual`: a custom comparison for all types that it accepts, for
/// example pointers. All other values are compared with `==`.
template <class Value, class AreEqual>
bool DeepEqual(const Value& a, const Value& b, const AreEqual& areEqual) {
  const auto compareNested = [&](const auto& x, const auto& y) { return DeepEqual(x, y, areEqual); };
  if constexpr (requires { areEqual(a, b); }) {
    return areEqual(a, b);
  } else if constexpr (HasFields<Value>) {
    bool isEqual = true;
    ForEachField<Value>(
        [&](const auto& field) { isEqual = isEqual && compareNested(a.*field.member, b.*field.member); });
    return isEqual;
  } else if constexpr (requires { a.has_value(); }) {
    return a && b ? compareNested(*a, *b) : a.has_value() == b.has_value();
  } else if constexpr (requires { typename Value::mapped_type; }) {
    return std::ranges::equal(a, b, [&](const auto& x, const auto& y) {
      return x.first == y.first && compareNested(x.second, y.second);
    });
  } else if constexpr (std::ranges::range<Value>) {
    return std::ranges::equal(a, b, compareNested);
  } else {
    return a == b;
  }
}

}  // namespace Plotvane
