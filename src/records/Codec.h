#pragma once

#include <string>
#include <unordered_set>

#include "base/Utf.h"
#include "records/MessagePack.h"
#include "records/Wire.h"

// Turns records into the bytes that travel and back. To be included by source files only: it takes long to
// compile.
namespace Plotvane::Records {
namespace Codec {

using MessagePack::Reader;
using MessagePack::Writer;

template <class T>
constexpr bool IsOptional = false;
template <class T>
constexpr bool IsOptional<std::optional<T>> = true;
template <class T>
constexpr bool IsPairs = false;
template <class T>
constexpr bool IsPairs<Pairs<T>> = true;
template <class R>
constexpr bool IsCommand = requires {
  R::code;
};

template <class T>
void Write(Writer& out, const T& value) {
  if constexpr (std::is_same_v<T, bool>) {
    out.Bool(value);
  } else if constexpr (std::is_same_v<T, std::int32_t> || std::is_enum_v<T>) {
    out.Int(static_cast<std::int32_t>(value));
  } else if constexpr (std::is_same_v<T, std::string>) {
    out.Text(value);
  } else if constexpr (IsOptional<T>) {
    if (value) {
      Write(out, *value);
    } else {
      out.Nil();
    }
  } else if constexpr (IsPairs<T>) {
    out.Map(value.size());
    for (const auto& [key, element] : value) {
      out.Text(key);
      Write(out, element);
    }
  } else if constexpr (ArrayRecord<T>) {
    out.Array(CountMembers<T>());
    ForEachMember<T>([&](auto member) { Write(out, value.*member); });
  } else if constexpr (KeyedRecord<T>) {
    out.Map(IsCommand<T> + CountMembers<T>());
    if constexpr (IsCommand<T>) {
      out.Text("id");
      out.Text(T::code);
    }
    if constexpr (HasFields<T>) {
      ForEachField<T>([&](const auto& field) {
        out.Text(field.name);
        Write(out, value.*field.member);
      });
    }
  } else {
    out.Array(value.size());
    for (const auto& element : value) Write(out, element);
  }
}

/// A member that does not come is absent, whatever a new record holds. Numbers are 0 in a new record.
template <class R>
void Clear(R& record) {
  ForEachMember<R>([&](auto member) {
    if constexpr (IsOptional<std::remove_reference_t<decltype(record.*member)>>) (record.*member).reset();
  });
}

template <class T>
void Read(Reader& in, T& value) {
  if constexpr (std::is_same_v<T, bool>) {
    value = in.Bool();
  } else if constexpr (std::is_same_v<T, std::int32_t> || std::is_enum_v<T>) {
    value = static_cast<T>(in.Int());
  } else if constexpr (std::is_same_v<T, std::string>) {
    value = SanitizeUtf8(in.Text());
  } else if constexpr (IsOptional<T>) {
    value.reset();
    if (!in.Nil()) Read(in, value.emplace());
  } else if constexpr (IsPairs<T>) {
    std::unordered_set<std::string> keys;
    for (std::size_t count = in.Map(); count > 0; --count) {
      const std::string key = SanitizeUtf8(in.Text());
      if (!keys.insert(key).second) throw MessagePack::Error("a key comes twice: " + key);
      Read(in, value.emplace_back(key, typename T::value_type::second_type{}).second);
    }
  } else if constexpr (ArrayRecord<T>) {
    Clear(value);
    std::size_t count = in.Array();
    ForEachMember<T>([&](auto member) {
      if (count == 0) return;
      --count;
      Read(in, value.*member);
    });
    for (; count > 0; --count) in.Skip();
  } else if constexpr (KeyedRecord<T>) {
    Clear(value);
    for (std::size_t count = in.Map(); count > 0; --count) {
      const bool named = !in.Nil();
      const std::string_view key = named ? in.Text() : std::string_view();
      bool known = false;
      if (IsCommand<T> && key == "id") {
        // The record keeps its own code, but a code has to be a text.
        known = true;
        if (!in.Nil()) in.Text();
      }
      if constexpr (HasFields<T>) {
        ForEachField<T>([&](const auto& field) {
          if (known || key != field.name) return;
          known = true;
          Read(in, value.*field.member);
        });
      }
      if (!known) in.Skip();
    }
  } else {
    const std::size_t count = in.Array();
    in.ReserveMemory(count, sizeof(value[0]));
    value = T(count);
    for (auto& element : value) Read(in, element);
  }
}

}  // namespace Codec

template <class R>
Bytes Encode(const R& record) {
  MessagePack::Writer out;
  Codec::Write(out, record);
  return out.TakeBytes();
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
