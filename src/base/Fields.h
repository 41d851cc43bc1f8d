#pragma once

#include <string_view>

namespace Plotvane {

/// One stored member of a record: its stored name and where it lies.
template <class Record, class Value>
struct Field {
  std::string_view name;
  Value Record::*member;
};
template <class Record, class Value>
Field(std::string_view, Value Record::*) -> Field<Record, Value>;

/// A list that calls what it is given with one member after the other. (With a std::tuple in its place the
/// compiler takes twice as long.)
template <class... Member>
constexpr auto Members(Member... members) {
  return [=](auto&& visit) { (visit(members), ...); };
}

/// A record that lists its stored members next to them:
///
///   struct Wallet {
///     int ticket = 0, ruby = 0;
///     static constexpr auto Fields() {
///       return Members(Field{"ticket", &Wallet::ticket}, Field{"ruby", &Wallet::ruby});
///     }
///   };
///
/// A record that extends another names it with `using Base = Command;` and lists only its own members.
template <class Record>
concept HasFields = requires {
  Record::Fields();
};

template <class Record>
concept HasFieldsAndBase = HasFields<Record> && requires {
  typename Record::Base;
};

/// Calls visit(field) for every field of the record, those of its base first.
template <HasFields Record, class Visit>
constexpr void ForEachField(Visit&& visit) {
  if constexpr (HasFieldsAndBase<Record>) ForEachField<typename Record::Base>(visit);
  Record::Fields()(visit);
}

}  // namespace Plotvane
