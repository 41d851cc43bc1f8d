#pragma once

#include <cstdint>
#include <stdexcept>
#include <string>
#include <string_view>
#include <utility>

#include "base/Codecs.h"

// Requests and responses are encoded as MessagePack, a binary format similar to JSON. The application uses
// only a subset of it: nil, booleans, 32-bit integers, strings, arrays and maps.
namespace Plotvane::MessagePack {

/// Encodes values as MessagePack, each in its most compact format.
class Writer {
 public:
  void WriteNil();
  void WriteBool(bool value);
  void WriteInt(std::int32_t value);
  void WriteText(std::string_view value);
  /// Starts an array. Its elements must be written next.
  void BeginArray(std::size_t elementCount);
  /// Starts a map. Its entries must be written next, each as a key followed by its value.
  void BeginMap(std::size_t entryCount);

  Bytes TakeBytes() { return std::move(bytes); }

 private:
  /// Writes a format byte, followed by a big-endian number of `byteCount` bytes.
  void WriteFormatAndNumber(std::uint8_t formatByte, std::uint32_t number, int byteCount);
  /// Writes the header of a string, array or map. The size takes up 16 bits if it fits, otherwise 32.
  void WriteFormatAndSize(std::uint8_t formatFor16Bits, std::uint8_t formatFor32Bits, std::size_t size);

  Bytes bytes;
};

/// Thrown by `Reader` if the data is malformed or has a value of an unexpected type.
struct Error : std::runtime_error {
  using std::runtime_error::runtime_error;
};

/// Decodes MessagePack values in order. The functions throw Error if the next value has a different type or
/// is truncated.
class Reader {
 public:
  explicit Reader(ByteView bytes);

  /// If the next value is nil, reads it and returns true. Otherwise reads nothing.
  bool TryReadNil();
  bool ReadBool();
  /// Reads a 32-bit integer. Also accepts floating-point numbers and rounds them toward zero. Rejects 64-bit
  /// integer formats.
  std::int32_t ReadInt();
  /// Reads a string. The result is a view of the input, and may contain invalid UTF-8.
  std::string_view ReadText();
  /// Starts reading an array. Returns the number of its elements, which must be read next. Malformed data may
  /// contain fewer elements.
  std::size_t ReadArraySize();
  /// Starts reading a map. Returns the number of its entries, which must be read next, each as a key followed
  /// by its value. Malformed data may contain fewer entries.
  std::size_t ReadMapSize();
  /// Must be called before allocating memory for a list. Throws if all lists together exceed the memory
  /// budget, so that a small malformed message can't exhaust memory.
  void ChargeMemoryBudget(std::size_t elementCount, std::size_t elementSize);
  /// Skips the next value, including all nested values.
  void SkipValue();

  std::size_t Position() const { return next - begin; }
  std::size_t BytesLeft() const { return end - next; }

 private:
  /// Reads the first byte of the next value, which determines its format.
  std::uint8_t ReadFormatByte();
  std::uint64_t ReadUnsigned(int byteCount);
  std::int32_t TruncateToInt32(double number) const;
  const std::uint8_t* ReadBytes(std::size_t size);
  std::size_t ReadStringLength();
  std::uint64_t SkipAndCountChildren();
  std::uint64_t ReadContentSize(std::uint8_t formatByte);
  /// Throws an Error with the problem and the position of the current value.
  [[noreturn]] void ThrowError(std::string_view problem) const;

  const std::uint8_t* begin;
  const std::uint8_t* next;
  const std::uint8_t* end;
  /// The rest of the memory budget, in bytes.
  std::size_t memoryLeft;
  /// The start of the current value, for error messages.
  const std::uint8_t* valueStart = begin;
};

/// Converts a MessagePack value to JSON, for log messages. Returns an empty string if the data is malformed
/// or nested too deeply.
std::string ToJson(ByteView bytes);

}  // namespace Plotvane::MessagePack
