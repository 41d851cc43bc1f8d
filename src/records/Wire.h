#pragma once

#include <cstdint>
#include <optional>
#include <string>
#include <string_view>
#include <type_traits>
#include <utility>
#include <vector>

#include "base/Fields.h"

// The records of requests and responses. Every record is a struct with a list of its members. Records with
// `Fields` are sent as a map from field names to values, records with `PositionalFields` as an array of
// the values in the order of the list. `Codec.h` encodes and decodes records.
//
// A request is a list of commands. Each command is a map whose first entry has the key "id" and contains the
// command's `code`.
namespace Plotvane::Records {

/// A string, or null. The server distinguishes null from an empty string.
using OptionalText = std::optional<std::string>;

/// A list, or null. Its elements can also be null: `NonNullElements` removes those.
template <class T>
using List = std::optional<std::vector<std::optional<T>>>;

/// A map with string keys that preserves the order of its entries.
template <class T>
using Pairs = std::vector<std::pair<std::string, T>>;
/// A map, or null.
template <class T>
using Dict = std::optional<Pairs<T>>;

/// Returns the elements that aren't null. Returns an empty list if the list itself is null.
template <class T>
std::vector<T> NonNullElements(List<T> list) {
  std::vector<T> elements;
  if (list) {
    for (std::optional<T>& element : *list) {
      if (element) elements.push_back(std::move(*element));
    }
  }
  return elements;
}

template <class R>
concept ArrayRecord = requires {
  R::PositionalFields;
};
/// A record that is encoded as a map, even if it has no members.
template <class R>
concept KeyedRecord = !ArrayRecord<R> && (HasFields<R> || requires { R::code; } ||
                                          (std::is_empty_v<R> && std::is_aggregate_v<R>));

/// Calls `visit` with the member pointer of every member.
template <class R, class Visit>
constexpr void ForEachMember(Visit&& visit) {
  if constexpr (ArrayRecord<R>) {
    R::PositionalFields(visit);
  } else if constexpr (HasFields<R>) {
    ForEachField<R>([&](const auto& field) { visit(field.member); });
  }
}

template <class R>
constexpr std::size_t CountMembers() {
  std::size_t count = 0;
  ForEachMember<R>([&](auto) { ++count; });
  return count;
}

template <class R>
requires KeyedRecord<R> || ArrayRecord<R>
bool operator==(const R& a, const R& b) {
  bool equal = true;
  ForEachMember<R>([&](auto member) { equal = equal && a.*member == b.*member; });
  return equal;
}

}  // namespace Plotvane::Records
