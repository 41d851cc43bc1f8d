#include "records/MessagePack.h"

#include <bit>
#include <cmath>
#include <limits>
#include <string>
#include <utility>

namespace Plotvane::MessagePack {
namespace {

// The first byte of a value determines its format. For small integers and short strings, arrays and maps, it
// also contains the number or the size: each "Short..." constant is the start of a range of such bytes.
constexpr std::uint8_t ShortMap = 0x80, ShortArray = 0x90, ShortText = 0xA0, ShortNegative = 0xE0;
constexpr std::size_t MaxShortMapSize = 15, MaxShortArraySize = 15, MaxShortTextSize = 31;
constexpr std::uint8_t NilByte = 0xC0, False = 0xC2, True = 0xC3;
constexpr std::uint8_t Binary8 = 0xC4, Binary16 = 0xC5, Binary32 = 0xC6;
constexpr std::uint8_t Extension8 = 0xC7, Extension16 = 0xC8, Extension32 = 0xC9;
constexpr std::uint8_t Float32 = 0xCA, Float64 = 0xCB;
constexpr std::uint8_t Unsigned8 = 0xCC, Unsigned16 = 0xCD, Unsigned32 = 0xCE, Unsigned64 = 0xCF;
constexpr std::uint8_t Signed8 = 0xD0, Signed16 = 0xD1, Signed32 = 0xD2, Signed64 = 0xD3;
constexpr std::uint8_t FixedExtension1 = 0xD4, FixedExtension2 = 0xD5, FixedExtension4 = 0xD6,
                       FixedExtension8 = 0xD7, FixedExtension16 = 0xD8;
constexpr std::uint8_t Text8 = 0xD9, Text16 = 0xDA, Text32 = 0xDB;
constexpr std::uint8_t Array16 = 0xDC, Array32 = 0xDD;
constexpr std::uint8_t Map16 = 0xDE, Map32 = 0xDF;

/// Whether the first byte of a value already contains the whole value: an integer from -32 to 127.
constexpr bool IsShortInteger(std::uint8_t lead) {
  return lead < ShortMap || lead >= ShortNegative;
}
constexpr bool IsShortMap(std::uint8_t lead) {
  return lead >= ShortMap && lead < ShortArray;
}
constexpr bool IsShortArray(std::uint8_t lead) {
  return lead >= ShortArray && lead < ShortText;
}
constexpr bool IsShortText(std::uint8_t lead) {
  return lead >= ShortText && lead < NilByte;
}

/// Returns how many bytes of memory all lists of a message together may occupy. `dataSize`: the size of the
/// message in bytes.
constexpr std::size_t MemoryBudget(std::size_t dataSize) {
  constexpr std::size_t MinBudget = 1 << 20, BudgetPerByte = 16;
  return MinBudget + BudgetPerByte * dataSize;
}

}  // namespace

void Writer::WriteNil() {
  bytes.push_back(NilByte);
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
    WriteFormatAndNumber(Unsigned32, bits, 4);
  } else if (value >= 0x100) {
    WriteFormatAndNumber(Unsigned16, bits, 2);
  } else if (value >= 0) {
    WriteFormatAndNumber(Unsigned8, bits, 1);
  } else if (value >= -0x80) {
    WriteFormatAndNumber(Signed8, bits, 1);
  } else if (value >= -0x8000) {
    WriteFormatAndNumber(Signed16, bits, 2);
  } else {
    WriteFormatAndNumber(Signed32, bits, 4);
  }
}

void Writer::WriteText(std::string_view value) {
  if (value.size() <= MaxShortTextSize) {
    bytes.push_back(static_cast<std::uint8_t>(ShortText + value.size()));
  } else if (value.size() < 0x100) {
    WriteFormatAndNumber(Text8, static_cast<std::uint32_t>(value.size()), 1);
  } else {
    WriteFormatAndSize(Text16, Text32, value.size());
  }
  const ByteView text = AsBytes(value);
  bytes.insert(bytes.end(), text.begin(), text.end());
}

void Writer::BeginArray(std::size_t elementCount) {
  if (elementCount <= MaxShortArraySize) {
    bytes.push_back(static_cast<std::uint8_t>(ShortArray + elementCount));
  } else {
    WriteFormatAndSize(Array16, Array32, elementCount);
  }
}

void Writer::BeginMap(std::size_t entryCount) {
  if (entryCount <= MaxShortMapSize) {
    bytes.push_back(static_cast<std::uint8_t>(ShortMap + entryCount));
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
  if (next == end || *next != NilByte) return false;
  ++next;
  return true;
}

bool Reader::ReadBool() {
  const std::uint8_t lead = ReadLeadByte();
  if (lead != True && lead != False) ThrowUnexpected("a boolean");
  return lead == True;
}

/// Reads a number in any format except for 64-bit integers. Throws if it doesn't fit into 32 bits.
std::int32_t Reader::ReadInt() {
  const std::uint8_t lead = ReadLeadByte();
  if (IsShortInteger(lead)) return static_cast<std::int8_t>(lead);

  switch (lead) {
    case Unsigned8:
      return static_cast<std::int32_t>(ReadNumber(1));
    case Unsigned16:
      return static_cast<std::int32_t>(ReadNumber(2));
    case Unsigned32: {
      const std::uint64_t number = ReadNumber(4);
      if (!std::in_range<std::int32_t>(number)) ThrowUnexpected("a 32-bit integer");
      return static_cast<std::int32_t>(number);
    }
    case Signed8:
      return static_cast<std::int8_t>(ReadNumber(1));
    case Signed16:
      return static_cast<std::int16_t>(ReadNumber(2));
    case Signed32:
      return static_cast<std::int32_t>(ReadNumber(4));
    case Float32:
      return TruncateToInt32(std::bit_cast<float>(static_cast<std::uint32_t>(ReadNumber(4))));
    case Float64:
      return TruncateToInt32(std::bit_cast<double>(ReadNumber(8)));
    default:
      ThrowUnexpected("an integer");
  }
}

/// Removes the fractional part. Throws if the result doesn't fit into 32 bits.
std::int32_t Reader::TruncateToInt32(double number) const {
  using Limits = std::numeric_limits<std::int32_t>;
  const double truncated = std::trunc(number);
  const bool fits = truncated >= Limits::min() && truncated <= Limits::max();
  if (!fits) ThrowUnexpected("a 32-bit integer");
  return static_cast<std::int32_t>(truncated);
}

std::string_view Reader::ReadText() {
  const std::size_t size = ReadStringLength();
  return {reinterpret_cast<const char*>(ReadBytes(size)), size};
}

/// Reads the header of a string, and returns the length of the string in bytes.
std::size_t Reader::ReadStringLength() {
  const std::uint8_t lead = ReadLeadByte();
  if (IsShortText(lead)) return lead - ShortText;
  switch (lead) {
    case Text8:
      return ReadNumber(1);
    case Text16:
      return ReadNumber(2);
    case Text32:
      return ReadNumber(4);
    default:
      ThrowUnexpected("a string");
  }
}

std::size_t Reader::ReadArraySize() {
  const std::uint8_t lead = ReadLeadByte();
  if (IsShortArray(lead)) return lead - ShortArray;
  if (lead == Array16) return ReadNumber(2);
  if (lead == Array32) return ReadNumber(4);
  ThrowUnexpected("an array");
}

std::size_t Reader::ReadMapSize() {
  const std::uint8_t lead = ReadLeadByte();
  if (IsShortMap(lead)) return lead - ShortMap;
  if (lead == ShortArray) return 0;  // Some servers send an empty map as an empty array.
  if (lead == Map16) return ReadNumber(2);
  if (lead == Map32) return ReadNumber(4);
  ThrowUnexpected("a map");
}

void Reader::ChargeMemoryBudget(std::size_t elementCount, std::size_t elementSize) {
  // Every element takes up at least one byte, so a larger count must be wrong.
  if (elementCount > BytesLeft()) throw Error("the data ends early within a list");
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
  const std::uint8_t lead = ReadLeadByte();
  if (IsShortInteger(lead)) return 0;
  if (IsShortMap(lead)) return 2 * (lead - ShortMap);
  if (IsShortArray(lead)) return lead - ShortArray;
  switch (lead) {
    case Array16:
      return ReadNumber(2);
    case Array32:
      return ReadNumber(4);
    case Map16:
      return 2 * ReadNumber(2);
    case Map32:
      return 2 * ReadNumber(4);
    default:
      ReadBytes(ReadContentByteCount(lead));
      return 0;
  }
}

/// Returns the size of a value's content in bytes, after reading the size field if the format has one.
/// Doesn't support arrays and maps.
std::uint64_t Reader::ReadContentByteCount(std::uint8_t leadByte) {
  if (IsShortText(leadByte)) return leadByte - ShortText;
  // The content of an extension is preceded by a type byte.
  constexpr int TypeSize = 1;
  switch (leadByte) {
    case NilByte:
    case False:
    case True:
      return 0;
    case Unsigned8:
    case Signed8:
      return 1;
    case Unsigned16:
    case Signed16:
      return 2;
    case Unsigned32:
    case Signed32:
    case Float32:
      return 4;
    case Unsigned64:
    case Signed64:
    case Float64:
      return 8;
    case Text8:
    case Binary8:
      return ReadNumber(1);
    case Text16:
    case Binary16:
      return ReadNumber(2);
    case Text32:
    case Binary32:
      return ReadNumber(4);
    case Extension8:
      return TypeSize + ReadNumber(1);
    case Extension16:
      return TypeSize + ReadNumber(2);
    case Extension32:
      return TypeSize + ReadNumber(4);
    case FixedExtension1:
      return TypeSize + 1;
    case FixedExtension2:
      return TypeSize + 2;
    case FixedExtension4:
      return TypeSize + 4;
    case FixedExtension8:
      return TypeSize + 8;
    case FixedExtension16:
      return TypeSize + 16;
    default:
      ThrowUnexpected("a value");
  }
}

std::uint8_t Reader::ReadLeadByte() {
  valueStart = next;
  return *ReadBytes(1);
}

std::uint64_t Reader::ReadNumber(int byteCount) {
  const std::uint8_t* const numberBytes = ReadBytes(byteCount);
  std::uint64_t number = 0;
  for (int i = 0; i < byteCount; ++i) number = number << 8 | numberBytes[i];
  return number;
}

const std::uint8_t* Reader::ReadBytes(std::size_t size) {
  if (size > BytesLeft()) throw Error("the data ends early within a value");
  const std::uint8_t* const bytes = next;
  next += size;
  return bytes;
}

void Reader::ThrowUnexpected(std::string_view expected) const {
  throw Error("expected " + std::string(expected) + " at byte " + std::to_string(valueStart - begin));
}

}  // namespace Plotvane::MessagePack
