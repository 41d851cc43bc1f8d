#pragma once

#include <algorithm>
#include <ranges>

#include "base/Fields.h"

namespace Plotvane {

/// Compares records, lists, maps and optional values element by element. `same` compares the types that it
/// accepts, such as pointers, instead of `==`.
template <class Value, class Same>
bool DeepEqual(const Value& a, const Value& b, const Same& same) {
  const auto compare = [&](const auto& x, const auto& y) { return DeepEqual(x, y, same); };
  if constexpr (requires { same(a, b); }) {
    return same(a, b);
  } else if constexpr (HasFields<Value>) {
    bool isSame = true;
    ForEachField<Value>(
        [&](const auto& field) { isSame = isSame && compare(a.*field.member, b.*field.member); });
    return isSame;
  } else if constexpr (requires { a.has_value(); }) {
    return a && b ? compare(*a, *b) : a.has_value() == b.has_value();
  } else if constexpr (requires { typename Value::mapped_type; }) {
    return std::ranges::equal(a, b, [&](const auto& x, const auto& y) {
      return x.first == y.first && compare(x.second, y.second);
    });
  } else if constexpr (std::ranges::range<Value>) {
    return std::ranges::equal(a, b, compare);
  } else {
    return a == b;
  }
}

}  // namespace Plotvane
