#pragma once

#include <string>
#include <unordered_set>

#include "base/Utf.h"
#include "records/MessagePack.h"
#include "records/Wire.h"

// Encodes and decodes records. Include this header only in source files, because its templates are slow to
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

// --- Encoding

template <class T>
void Write(Writer& out, const T& value);

template <class T>
void WriteMap(Writer& out, const Pairs<T>& pairs) {
  out.BeginMap(pairs.size());
  for (const auto& [key, value] : pairs) {
    out.WriteText(key);
    Write(out, value);
  }
}

/// Writes a record as a map from the names of its fields to their values. A command, which tells the server
/// what to do, also has an entry with its code.
template <KeyedRecord R>
void WriteRecordAsMap(Writer& out, const R& record) {
  const std::size_t codeEntries = IsCommand<R> ? 1 : 0;
  out.BeginMap(codeEntries + CountMembers<R>());
  if constexpr (IsCommand<R>) {
    out.WriteText("id");
    out.WriteText(R::code);
  }
  if constexpr (HasFields<R>) {
    ForEachField<R>([&](const auto& field) {
      out.WriteText(field.name);
      Write(out, record.*field.member);
    });
  }
}

/// Writes a value in the MessagePack format that corresponds to its C++ type.
template <class T>
void Write(Writer& out, const T& value) {
  if constexpr (std::is_same_v<T, bool>) {
    out.WriteBool(value);
  } else if constexpr (std::is_same_v<T, std::int32_t> || std::is_enum_v<T>) {
    out.WriteInt(static_cast<std::int32_t>(value));
  } else if constexpr (std::is_same_v<T, std::string>) {
    out.WriteText(value);
  } else if constexpr (IsOptional<T>) {
    if (value) {
      Write(out, *value);
    } else {
      out.WriteNil();
    }
  } else if constexpr (IsPairs<T>) {
    WriteMap(out, value);
  } else if constexpr (ArrayRecord<T>) {
    out.BeginArray(CountMembers<T>());
    ForEachMember<T>([&](auto member) { Write(out, value.*member); });
  } else if constexpr (KeyedRecord<T>) {
    WriteRecordAsMap(out, value);
  } else {
    out.BeginArray(value.size());
    for (const auto& element : value) Write(out, element);
  }
}

// --- Decoding

template <class T>
void Read(Reader& in, T& value);

/// Resets all optional members. Otherwise, members that are missing in the data would keep the default values
/// of the record.
template <class R>
void ClearOptionalMembers(R& record) {
  ForEachMember<R>([&](auto member) {
    if constexpr (IsOptional<std::remove_reference_t<decltype(record.*member)>>) (record.*member).reset();
  });
}

template <class T>
void ReadMap(Reader& in, Pairs<T>& pairs) {
  std::unordered_set<std::string> keys;
  const std::size_t count = in.ReadMapSize();
  for (std::size_t i = 0; i < count; ++i) {
    const std::string key = SanitizeUtf8(in.ReadText());
    const bool isNew = keys.insert(key).second;
    if (!isNew) throw MessagePack::Error("duplicate key: " + key);
    Read(in, pairs.emplace_back(key, T()).second);
  }
}

/// Reads a record that is stored as an array. The array may be shorter or longer than the record: the server
/// may have added or removed members.
template <ArrayRecord R>
void ReadRecordFromArray(Reader& in, R& record) {
  ClearOptionalMembers(record);
  std::size_t elementsLeft = in.ReadArraySize();
  ForEachMember<R>([&](auto member) {
    if (elementsLeft == 0) return;
    --elementsLeft;
    Read(in, record.*member);
  });
  for (; elementsLeft > 0; --elementsLeft) in.SkipValue();
}

/// Reads a value into the field called `name`. Returns false without reading anything if there is no such
/// field.
template <KeyedRecord R>
bool ReadField(Reader& in, std::string_view name, R& record) {
  bool isFound = false;
  if constexpr (HasFields<R>) {
    ForEachField<R>([&](const auto& field) {
      if (isFound || name != field.name) return;
      isFound = true;
      Read(in, record.*field.member);
    });
  }
  return isFound;
}

/// Reads a record that is stored as a map from the names of its fields to their values. Skips entries for
/// which the record has no field.
template <KeyedRecord R>
void ReadKeyedRecord(Reader& in, R& record) {
  ClearOptionalMembers(record);
  const std::size_t count = in.ReadMapSize();
  for (std::size_t i = 0; i < count; ++i) {
    const bool hasKey = !in.TryReadNil();
    const std::string_view key = hasKey ? in.ReadText() : std::string_view();
    if (IsCommand<R> && key == "id") {
      // Skip the command's code, which the record's type already determines. Only check that it is a string
      // or nil.
      if (!in.TryReadNil()) in.ReadText();
    } else if (!ReadField(in, key, record)) {
      in.SkipValue();
    }
  }
}

/// Reads a value in the MessagePack format that corresponds to its C++ type. Throws `MessagePack::Error` if
/// the data has a different format.
template <class T>
void Read(Reader& in, T& value) {
  if constexpr (std::is_same_v<T, bool>) {
    value = in.ReadBool();
  } else if constexpr (std::is_same_v<T, std::int32_t> || std::is_enum_v<T>) {
    value = static_cast<T>(in.ReadInt());
  } else if constexpr (std::is_same_v<T, std::string>) {
    value = SanitizeUtf8(in.ReadText());
  } else if constexpr (IsOptional<T>) {
    value.reset();
    if (!in.TryReadNil()) Read(in, value.emplace());
  } else if constexpr (IsPairs<T>) {
    ReadMap(in, value);
  } else if constexpr (ArrayRecord<T>) {
    ReadRecordFromArray(in, value);
  } else if constexpr (KeyedRecord<T>) {
    ReadKeyedRecord(in, value);
  } else {
    const std::size_t count = in.ReadArraySize();
    in.ChargeMemoryBudget(count, sizeof(value[0]));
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

/// Decodes a record. Returns `std::nullopt` if the data is nil or invalid. If it is invalid, `error` receives
/// the reason.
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
