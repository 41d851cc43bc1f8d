#pragma once

#include <algorithm>
#include <string>
#include <unordered_set>

#include "base/Utf.h"
#include "records/MessagePack.h"
#include "records/Wire.h"

// Turns records into the bytes that travel and back. One pair of functions per kind of member; overloading
// finds the right one, and a kind without one does not compile. To be included by source files only.
namespace Plotvane::Records {
namespace Codec {

using MessagePack::Reader;
using MessagePack::Writer;

inline void Write(Writer& out, std::int32_t value) {
  out.Int(value);
}
inline void Write(Writer& out, bool value) {
  out.Bool(value);
}
inline void Write(Writer& out, const std::string& value) {
  out.Text(value);
}
template <class E>
requires std::is_enum_v<E>
void Write(Writer& out, E value) {
  out.Int(static_cast<std::int32_t>(value));
}
template <class T>
void Write(Writer& out, const std::optional<T>& value);
template <class T>
void Write(Writer& out, const std::vector<T>& elements);
template <class T>
void Write(Writer& out, const Pairs<T>& entries);
template <KeyedRecord R>
void Write(Writer& out, const R& record);
template <ArrayRecord R>
void Write(Writer& out, const R& record);

template <class T>
void Write(Writer& out, const std::optional<T>& value) {
  if (value) {
    Write(out, *value);
  } else {
    out.Nil();
  }
}

template <class T>
void Write(Writer& out, const std::vector<T>& elements) {
  out.Array(elements.size());
  for (const T& element : elements) Write(out, element);
}

template <class T>
void Write(Writer& out, const Pairs<T>& entries) {
  out.Map(entries.size());
  for (const auto& [key, value] : entries) {
    out.Text(key);
    Write(out, value);
  }
}

template <KeyedRecord R>
void Write(Writer& out, const R& record) {
  constexpr bool isCommand = requires {
    R::code;
  };
  std::size_t count = isCommand;
  ForEachMember<R>([&](auto) { ++count; });
  out.Map(count);
  if constexpr (isCommand) {
    out.Text("id");
    out.Text(R::code);
  }
  if constexpr (Described<R>) {
    ForEachField<R>([&](const auto& field) {
      out.Text(field.name);
      Write(out, record.*field.member);
    });
  }
}

template <ArrayRecord R>
void Write(Writer& out, const R& record) {
  out.Array(std::tuple_size_v<decltype(R::Elements())>);
  ForEachMember<R>([&](auto member) { Write(out, record.*member); });
}

inline void Read(Reader& in, std::int32_t& value) {
  value = in.Int();
}
inline void Read(Reader& in, bool& value) {
  value = in.Bool();
}
inline void Read(Reader& in, std::string& value) {
  value = ValidUtf8(in.Text());
}
template <class E>
requires std::is_enum_v<E>
void Read(Reader& in, E& value) {
  value = static_cast<E>(in.Int());
}
template <class T>
void Read(Reader& in, std::optional<T>& value);
template <class T>
void Read(Reader& in, std::vector<T>& elements);
template <class T>
void Read(Reader& in, Pairs<T>& entries);
template <KeyedRecord R>
void Read(Reader& in, R& record);
template <ArrayRecord R>
void Read(Reader& in, R& record);

template <class T>
void Read(Reader& in, std::optional<T>& value) {
  value.reset();
  if (!in.Nil()) Read(in, value.emplace());
}

template <class T>
void Read(Reader& in, std::vector<T>& elements) {
  const std::size_t count = in.Array();
  // A false count must not take more memory than the data that came.
  elements.reserve(std::min(count, in.Left() / sizeof(T)));
  for (std::size_t i = 0; i < count; ++i) Read(in, elements.emplace_back());
}

template <class T>
void Read(Reader& in, Pairs<T>& entries) {
  std::unordered_set<std::string_view> keys;
  for (std::size_t count = in.Map(); count > 0; --count) {
    const std::string_view key = in.Text();
    if (!keys.insert(key).second) throw MessagePack::Error("a key comes twice: " + ValidUtf8(key));
    Read(in, entries.emplace_back(ValidUtf8(key), T{}).second);
  }
}

// A member that does not come is 0, false or absent, whatever a new record holds.
template <class R>
void Clear(R& record) {
  ForEachMember<R>([&](auto member) { record.*member = {}; });
}

template <KeyedRecord R>
void Read(Reader& in, R& record) {
  Clear(record);
  for (std::size_t count = in.Map(); count > 0; --count) {
    const bool named = !in.Nil();
    const std::string_view key = named ? in.Text() : std::string_view();
    bool known = false;
    if constexpr (requires { R::code; }) {
      // The record keeps its own code, but a code has to be a text.
      if (key == "id") {
        known = true;
        if (!in.Nil()) in.Text();
      }
    }
    if constexpr (Described<R>) {
      ForEachField<R>([&](const auto& field) {
        if (known || key != field.name) return;
        known = true;
        Read(in, record.*field.member);
      });
    }
    if (!known) in.Skip();
  }
}

template <ArrayRecord R>
void Read(Reader& in, R& record) {
  Clear(record);
  std::size_t count = in.Array();
  ForEachMember<R>([&](auto member) {
    if (count == 0) return;
    --count;
    Read(in, record.*member);
  });
  while (count-- > 0) in.Skip();
}

}  // namespace Codec

template <class R>
Bytes Encode(const R& record) {
  MessagePack::Writer out;
  Codec::Write(out, record);
  return out.Take();
}

/// None when the bytes hold no such record, with `error` telling why, or when they hold nil.
template <class R>
std::optional<R> Decode(ByteView bytes, std::string& error) {
  try {
    MessagePack::Reader in(bytes);
    std::optional<R> record;
    Codec::Read(in, record);
    return record;
  } catch (const MessagePack::Error& failure) {
    error = failure.what();
    return std::nullopt;
  }
}

}  // namespace Plotvane::Records
