#include "records/MessagePack.h"

#include <bit>
#include <cmath>
#include <limits>
#include <string>
#include <utility>

namespace Plotvane::MessagePack {
namespace {

// The first byte of a value determines its format. For small integers and short strings, arrays and maps, the
// byte also contains the number or the size: `FixMap`, `FixArray`, `FixStr` and `NegativeFixInt` each start a
// range of such bytes.
constexpr std::uint8_t FixMap = 0x80, FixArray = 0x90, FixStr = 0xA0, NegativeFixInt = 0xE0;
constexpr std::size_t MaxFixMapSize = 15, MaxFixArraySize = 15, MaxFixStrSize = 31;
constexpr std::uint8_t Nil = 0xC0, False = 0xC2, True = 0xC3;
constexpr std::uint8_t Bin8 = 0xC4, Bin16 = 0xC5, Bin32 = 0xC6;
constexpr std::uint8_t Ext8 = 0xC7, Ext16 = 0xC8, Ext32 = 0xC9;
constexpr std::uint8_t Float32 = 0xCA, Float64 = 0xCB;
constexpr std::uint8_t Uint8 = 0xCC, Uint16 = 0xCD, Uint32 = 0xCE, Uint64 = 0xCF;
constexpr std::uint8_t Int8 = 0xD0, Int16 = 0xD1, Int32 = 0xD2, Int64 = 0xD3;
constexpr std::uint8_t FixExt1 = 0xD4, FixExt2 = 0xD5, FixExt4 = 0xD6, FixExt8 = 0xD7, FixExt16 = 0xD8;
constexpr std::uint8_t Str8 = 0xD9, Str16 = 0xDA, Str32 = 0xDB;
constexpr std::uint8_t Array16 = 0xDC, Array32 = 0xDD;
constexpr std::uint8_t Map16 = 0xDE, Map32 = 0xDF;

/// Whether the first byte of a value already contains the whole value: an integer from -32 to 127.
constexpr bool IsFixInt(std::uint8_t formatByte) {
  return formatByte < FixMap || formatByte >= NegativeFixInt;
}
constexpr bool IsFixMap(std::uint8_t formatByte) {
  return formatByte >= FixMap && formatByte < FixArray;
}
constexpr bool IsFixArray(std::uint8_t formatByte) {
  return formatByte >= FixArray && formatByte < FixStr;
}
constexpr bool IsFixStr(std::uint8_t formatByte) {
  return formatByte >= FixStr && formatByte < Nil;
}

/// Returns the memory limit for all lists of a message together, in bytes. `dataSize`: the size of the
/// message.
constexpr std::size_t MemoryBudget(std::size_t dataSize) {
  constexpr std::size_t MinBudget = 1 << 20, BudgetPerByte = 16;
  return MinBudget + BudgetPerByte * dataSize;
}

}  // namespace

void Writer::WriteNil() {
  bytes.push_back(Nil);
}

void Writer::WriteBool(bool value) {
  bytes.push_back(value ? True : False);
}

/// Writes an integer in the most compact MessagePack format that can hold it.
void Writer::WriteInt(std::int32_t value) {
  const auto bits = static_cast<std::uint32_t>(value);
  // Integers from -32 to 127 are stored in the format byte itself.
  const bool fitsInFormatByte = value >= -32 && value <= 127;
  if (fitsInFormatByte) {
    bytes.push_back(static_cast<std::uint8_t>(bits));
  } else if (value >= 0x10000) {
    WriteFormatAndNumber(Uint32, bits, 4);
  } else if (value >= 0x100) {
    WriteFormatAndNumber(Uint16, bits, 2);
  } else if (value >= 0) {
    WriteFormatAndNumber(Uint8, bits, 1);
  } else if (value >= -0x80) {
    WriteFormatAndNumber(Int8, bits, 1);
  } else if (value >= -0x8000) {
    WriteFormatAndNumber(Int16, bits, 2);
  } else {
    WriteFormatAndNumber(Int32, bits, 4);
  }
}

/// Writes a string: a header with its length, then its bytes.
void Writer::WriteText(std::string_view value) {
  if (value.size() <= MaxFixStrSize) {
    bytes.push_back(static_cast<std::uint8_t>(FixStr + value.size()));
  } else if (value.size() < 0x100) {
    WriteFormatAndNumber(Str8, static_cast<std::uint32_t>(value.size()), 1);
  } else {
    WriteFormatAndSize(Str16, Str32, value.size());
  }
  const ByteView text = AsBytes(value);
  bytes.insert(bytes.end(), text.begin(), text.end());
}

void Writer::BeginArray(std::size_t elementCount) {
  if (elementCount <= MaxFixArraySize) {
    bytes.push_back(static_cast<std::uint8_t>(FixArray + elementCount));
  } else {
    WriteFormatAndSize(Array16, Array32, elementCount);
  }
}

void Writer::BeginMap(std::size_t entryCount) {
  if (entryCount <= MaxFixMapSize) {
    bytes.push_back(static_cast<std::uint8_t>(FixMap + entryCount));
  } else {
    WriteFormatAndSize(Map16, Map32, entryCount);
  }
}

void Writer::WriteFormatAndSize(std::uint8_t formatFor16Bits, std::uint8_t formatFor32Bits,
                                std::size_t size) {
  if (size < 0x10000) {
    WriteFormatAndNumber(formatFor16Bits, static_cast<std::uint32_t>(size), 2);
  } else {
    WriteFormatAndNumber(formatFor32Bits, static_cast<std::uint32_t>(size), 4);
  }
}

void Writer::WriteFormatAndNumber(std::uint8_t formatByte, std::uint32_t number, int byteCount) {
  bytes.push_back(formatByte);
  for (int i = byteCount - 1; i >= 0; --i) bytes.push_back(static_cast<std::uint8_t>(number >> 8 * i));
}

Reader::Reader(ByteView bytes)
    : begin(bytes.data()), next(begin), end(begin + bytes.size()), memoryLeft(MemoryBudget(bytes.size())) {}

bool Reader::TryReadNil() {
  if (next == end || *next != Nil) return false;
  ++next;
  return true;
}

bool Reader::ReadBool() {
  const std::uint8_t formatByte = ReadFormatByte();
  if (formatByte != True && formatByte != False) ThrowError("expected a boolean");
  return formatByte == True;
}

/// Reads an integer. Accepts all number formats except for 64-bit integers, and removes the fractional part.
/// Throws if the number doesn't fit into 32 bits.
std::int32_t Reader::ReadInt() {
  const std::uint8_t formatByte = ReadFormatByte();
  if (IsFixInt(formatByte)) return static_cast<std::int8_t>(formatByte);

  switch (formatByte) {
    case Uint8:
      return static_cast<std::int32_t>(ReadUnsigned(1));
    case Uint16:
      return static_cast<std::int32_t>(ReadUnsigned(2));
    case Uint32: {
      const std::uint64_t number = ReadUnsigned(4);
      if (!std::in_range<std::int32_t>(number)) ThrowError("expected a 32-bit integer");
      return static_cast<std::int32_t>(number);
    }
    case Int8:
      return static_cast<std::int8_t>(ReadUnsigned(1));
    case Int16:
      return static_cast<std::int16_t>(ReadUnsigned(2));
    case Int32:
      return static_cast<std::int32_t>(ReadUnsigned(4));
    case Float32:
      return TruncateToInt32(std::bit_cast<float>(static_cast<std::uint32_t>(ReadUnsigned(4))));
    case Float64:
      return TruncateToInt32(std::bit_cast<double>(ReadUnsigned(8)));
    default:
      ThrowError("expected an integer");
  }
}

/// Removes the fractional part. Throws if the result doesn't fit into 32 bits.
std::int32_t Reader::TruncateToInt32(double number) const {
  using Limits = std::numeric_limits<std::int32_t>;
  const double truncated = std::trunc(number);
  const bool fits = truncated >= Limits::min() && truncated <= Limits::max();
  if (!fits) ThrowError("expected a 32-bit integer");
  return static_cast<std::int32_t>(truncated);
}

std::string_view Reader::ReadText() {
  const std::size_t size = ReadStringLength();
  return {reinterpret_cast<const char*>(ReadBytes(size)), size};
}

/// Reads the header of a string, and returns the length of the string in bytes.
std::size_t Reader::ReadStringLength() {
  const std::uint8_t formatByte = ReadFormatByte();
  if (IsFixStr(formatByte)) return formatByte - FixStr;
  switch (formatByte) {
    case Str8:
      return ReadUnsigned(1);
    case Str16:
      return ReadUnsigned(2);
    case Str32:
      return ReadUnsigned(4);
    default:
      ThrowError("expected a string");
  }
}

std::size_t Reader::ReadArraySize() {
  const std::uint8_t formatByte = ReadFormatByte();
  if (IsFixArray(formatByte)) return formatByte - FixArray;
  if (formatByte == Array16) return ReadUnsigned(2);
  if (formatByte == Array32) return ReadUnsigned(4);
  ThrowError("expected an array");
}

std::size_t Reader::ReadMapSize() {
  const std::uint8_t formatByte = ReadFormatByte();
  if (IsFixMap(formatByte)) return formatByte - FixMap;
  if (formatByte == FixArray) return 0;  // Some servers send an empty map as an empty array.
  if (formatByte == Map16) return ReadUnsigned(2);
  if (formatByte == Map32) return ReadUnsigned(4);
  ThrowError("expected a map");
}

void Reader::ChargeMemoryBudget(std::size_t elementCount, std::size_t elementSize) {
  // Every element takes up at least one byte, so a larger count must be wrong.
  if (elementCount > BytesLeft()) throw Error("unexpected end of data within a list");
  const std::size_t size = elementCount * elementSize;
  if (size > memoryLeft) throw Error("the lists are too long");
  memoryLeft -= size;
}

void Reader::SkipValue() {
  // Count the remaining values instead of using recursion, which could overflow the stack if the data is
  // deeply nested.
  std::uint64_t valuesLeft = 1;
  while (valuesLeft > 0) {
    --valuesLeft;
    valuesLeft += SkipAndCountChildren();
  }
}

/// Skips the next value. For an array or a map, skips only the header and returns the number of values that
/// follow: a map has two for each entry.
std::uint64_t Reader::SkipAndCountChildren() {
  const std::uint8_t formatByte = ReadFormatByte();
  if (IsFixInt(formatByte)) return 0;
  if (IsFixMap(formatByte)) return 2 * (formatByte - FixMap);
  if (IsFixArray(formatByte)) return formatByte - FixArray;
  switch (formatByte) {
    case Array16:
      return ReadUnsigned(2);
    case Array32:
      return ReadUnsigned(4);
    case Map16:
      return 2 * ReadUnsigned(2);
    case Map32:
      return 2 * ReadUnsigned(4);
    default:
      ReadBytes(ReadContentSize(formatByte));
      return 0;
  }
}

/// Returns the size of a value's content in bytes, after reading the size field if the format has one.
/// Doesn't support arrays and maps.
std::uint64_t Reader::ReadContentSize(std::uint8_t formatByte) {
  if (IsFixStr(formatByte)) return formatByte - FixStr;
  // The content of an extension is preceded by a type byte.
  constexpr int TypeSize = 1;
  switch (formatByte) {
    case Nil:
    case False:
    case True:
      return 0;
    case Uint8:
    case Int8:
      return 1;
    case Uint16:
    case Int16:
      return 2;
    case Uint32:
    case Int32:
    case Float32:
      return 4;
    case Uint64:
    case Int64:
    case Float64:
      return 8;
    case Str8:
    case Bin8:
      return ReadUnsigned(1);
    case Str16:
    case Bin16:
      return ReadUnsigned(2);
    case Str32:
    case Bin32:
      return ReadUnsigned(4);
    case Ext8:
      return TypeSize + ReadUnsigned(1);
    case Ext16:
      return TypeSize + ReadUnsigned(2);
    case Ext32:
      return TypeSize + ReadUnsigned(4);
    case FixExt1:
      return TypeSize + 1;
    case FixExt2:
      return TypeSize + 2;
    case FixExt4:
      return TypeSize + 4;
    case FixExt8:
      return TypeSize + 8;
    case FixExt16:
      return TypeSize + 16;
    default:
      ThrowError("expected a value");
  }
}

std::uint8_t Reader::ReadFormatByte() {
  valueStart = next;
  return *ReadBytes(1);
}

std::uint64_t Reader::ReadUnsigned(int byteCount) {
  const std::uint8_t* const numberBytes = ReadBytes(byteCount);
  std::uint64_t number = 0;
  for (int i = 0; i < byteCount; ++i) number = number << 8 | numberBytes[i];
  return number;
}

const std::uint8_t* Reader::ReadBytes(std::size_t size) {
  if (size > BytesLeft()) throw Error("unexpected end of data within a value");
  const std::uint8_t* const bytes = next;
  next += size;
  return bytes;
}

void Reader::ThrowError(std::string_view problem) const {
  throw Error(std::string(problem) + " at byte " + std::to_string(valueStart - begin));
}

}  // namespace Plotvane::MessagePack
