#pragma once

#include <cstdint>
#include <stdexcept>
#include <string>
#include <string_view>
#include <utility>

#include "base/Codecs.h"

// The part of MessagePack that the server speaks: nil, booleans, 32-bit integers, texts, arrays and maps.
namespace Plotvane::MessagePack {

/// Appends values in their shortest form.
class Writer {
 public:
  void Nil();
  void Bool(bool value);
  void Int(std::int32_t value);
  void Text(std::string_view value);
  /// The elements follow.
  void Array(std::size_t size);
  /// The keys and values follow in turn.
  void Map(std::size_t size);

  Bytes TakeBytes() { return std::move(bytes); }

 private:
  void Put(std::uint8_t lead, std::uint32_t value, int size);
  void PutSize(std::uint8_t form16, std::size_t size);
  Bytes bytes;
};

struct Error : std::runtime_error {
  using std::runtime_error::runtime_error;
};

/// Takes one value after the other off the front. Throws Error when the next value is of another kind, or
/// when the bytes end within it.
class Reader {
 public:
  explicit Reader(ByteView bytes);

  /// Whether the next value was nil, and is taken then.
  bool Nil();
  bool Bool();
  /// Takes floats too, cut toward zero, but no 64-bit integers.
  std::int32_t Int();
  /// The bytes as they came, valid as long as the input.
  std::string_view Text();
  /// The number of elements as it was claimed: there may be fewer.
  std::size_t Array();
  std::size_t Map();
  /// Call before memory for a list is allocated. Throws if all lists together need far more memory than the
  /// size of the data justifies: the count is wrong, or nearly all elements are null.
  void ReserveMemory(std::size_t count, std::size_t elementSize);
  /// Takes the next value with all that is in it.
  void Skip();

  std::size_t Position() const { return next - begin; }
  std::size_t BytesLeft() const { return end - next; }

 private:
  std::uint8_t Lead();
  std::uint64_t Number(int size);
  const std::uint8_t* Take(std::size_t size);
  [[noreturn]] void Refuse(std::string_view expected) const;

  const std::uint8_t* begin;
  const std::uint8_t* next;
  const std::uint8_t* end;
  std::size_t memoryLeft;
  const std::uint8_t* last = begin;  // the start of the value in hand
};

/// Any value as JSON text, to be read by people: characters that are no text are replaced.
std::string ToJson(ByteView bytes);

}  // namespace Plotvane::MessagePack
