#pragma once

#include <string_view>

namespace Plotvane {

/// One stored member of a record: the name that files and the server use, and a pointer to the member.
template <class Record, class Value>
struct Field {
  std::string_view name;
  Value Record::*member;
};
template <class Record, class Value>
Field(std::string_view, Value Record::*) -> Field<Record, Value>;

/// Creates a list of members: a function that calls its argument with each member in turn. (A std::tuple
/// would double the compile time. `Members` is an object, not a function, because argument-dependent lookup
/// would instantiate the members' types while their classes are still incomplete.)
inline constexpr auto Members = [](auto... members) { return [=](auto&& visit) { (visit(members), ...); }; };

/// A record that describes its stored members, so that it can be read, written and compared:
///
///   struct Wallet {
///     int ticket = 0, ruby = 0;
///     static constexpr auto Fields =
///         Members(Field{"ticket", &Wallet::ticket}, Field{"ruby", &Wallet::ruby});
///   };
///
/// A record that derives from another one declares it with `using Base = Command;` and lists only its own
/// members.
template <class Record>
concept HasFields = requires {
  Record::Fields;
};

template <class Record>
concept HasFieldsAndBase = HasFields<Record> && requires {
  typename Record::Base;
};

/// Calls visit(field) for every field of the record. The fields of its base come first.
template <HasFields Record, class Visit>
constexpr void ForEachField(Visit&& visit) {
  if constexpr (HasFieldsAndBase<Record>) ForEachField<typename Record::Base>(visit);
  Record::Fields(visit);
}

}  // namespace Plotvane
