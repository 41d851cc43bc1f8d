#include "records/MessagePack.h"

#include <bit>
#include <cstring>
#include <string>

namespace Plotvane::MessagePack {
namespace {

// Lead bytes. A short form holds its size or value in the same byte.
constexpr std::uint8_t ShortMap = 0x80, ShortArray = 0x90, ShortText = 0xA0, NilByte = 0xC0, False = 0xC2,
                       True = 0xC3, Binary8 = 0xC4, Extension8 = 0xC7, Float32 = 0xCA, Float64 = 0xCB,
                       Unsigned8 = 0xCC, Unsigned16 = 0xCD, Unsigned32 = 0xCE, Unsigned64 = 0xCF,
                       Signed8 = 0xD0, Signed16 = 0xD1, Signed32 = 0xD2, Signed64 = 0xD3,
                       FixedExtension1 = 0xD4, FixedExtension16 = 0xD8, Text8 = 0xD9, Text16 = 0xDA,
                       Text32 = 0xDB, Array16 = 0xDC, Array32 = 0xDD, Map16 = 0xDE, Map32 = 0xDF,
                       ShortNegative = 0xE0;

constexpr bool IsShortText(std::uint8_t lead) {
  return lead >= ShortText && lead < NilByte;
}

}  // namespace

void Writer::Nil() {
  bytes.push_back(NilByte);
}

void Writer::Bool(bool value) {
  bytes.push_back(value ? True : False);
}

void Writer::Int(std::int32_t value) {
  const auto bits = static_cast<std::uint32_t>(value);
  if (value >= -32 && value < 128) {
    bytes.push_back(static_cast<std::uint8_t>(bits));
  } else if (value >= 0) {
    if (value < 0x100) {
      Put(Unsigned8, bits, 1);
    } else if (value < 0x10000) {
      Put(Unsigned16, bits, 2);
    } else {
      Put(Unsigned32, bits, 4);
    }
  } else if (value >= -0x80) {
    Put(Signed8, bits, 1);
  } else if (value >= -0x8000) {
    Put(Signed16, bits, 2);
  } else {
    Put(Signed32, bits, 4);
  }
}

void Writer::Text(std::string_view value) {
  if (value.size() < 32) {
    bytes.push_back(static_cast<std::uint8_t>(ShortText + value.size()));
  } else if (value.size() < 0x100) {
    Put(Text8, static_cast<std::uint32_t>(value.size()), 1);
  } else {
    PutSize(Text16, value.size());
  }
  const ByteView text = AsBytes(value);
  bytes.insert(bytes.end(), text.begin(), text.end());
}

void Writer::Array(std::size_t size) {
  if (size < 16) {
    bytes.push_back(static_cast<std::uint8_t>(ShortArray + size));
  } else {
    PutSize(Array16, size);
  }
}

void Writer::Map(std::size_t size) {
  if (size < 16) {
    bytes.push_back(static_cast<std::uint8_t>(ShortMap + size));
  } else {
    PutSize(Map16, size);
  }
}

/// The 32-bit form of a size follows its 16-bit form.
void Writer::PutSize(std::uint8_t form16, std::size_t size) {
  if (size < 0x10000) {
    Put(form16, static_cast<std::uint32_t>(size), 2);
  } else {
    Put(form16 + 1, static_cast<std::uint32_t>(size), 4);
  }
}

void Writer::Put(std::uint8_t lead, std::uint32_t value, int size) {
  bytes.push_back(lead);
  while (size-- > 0) bytes.push_back(static_cast<std::uint8_t>(value >> 8 * size));
}

Reader::Reader(ByteView bytes)
    : begin(bytes.data()),
      next(begin),
      end(begin + bytes.size()),
      memoryLeft((1 << 20) + 16 * bytes.size()) {}

bool Reader::Nil() {
  if (next == end || *next != NilByte) return false;
  ++next;
  return true;
}

bool Reader::Bool() {
  const std::uint8_t lead = Lead();
  if (lead != True && lead != False) Refuse("a boolean");
  return lead == True;
}

std::int32_t Reader::Int() {
  const std::uint8_t lead = Lead();
  if (lead < ShortMap || lead >= ShortNegative) return static_cast<std::int8_t>(lead);
  // A number beyond the 32 bits of its member would arrive as a wrong one.
  const auto fitting = [&](auto value) {
    if (!(value > -2147483649.0 && value < 2147483648.0)) Refuse("a 32-bit integer");
    return static_cast<std::int32_t>(value);
  };
  switch (lead) {
    case Unsigned8:
      return static_cast<std::int32_t>(Number(1));
    case Unsigned16:
      return static_cast<std::int32_t>(Number(2));
    case Unsigned32:
      return fitting(Number(4));
    case Signed8:
      return static_cast<std::int8_t>(Number(1));
    case Signed16:
      return static_cast<std::int16_t>(Number(2));
    case Signed32:
      return static_cast<std::int32_t>(Number(4));
    case Float32:
      return fitting(std::bit_cast<float>(static_cast<std::uint32_t>(Number(4))));
    case Float64:
      return fitting(std::bit_cast<double>(Number(8)));
    default:
      Refuse("an integer");
  }
}

std::string_view Reader::Text() {
  const std::uint8_t lead = Lead();
  std::size_t size = lead - ShortText;
  if (lead >= Text8 && lead <= Text32) {
    size = Number(1 << (lead - Text8));
  } else if (!IsShortText(lead)) {
    Refuse("a text");
  }
  return {reinterpret_cast<const char*>(Take(size)), size};
}

std::size_t Reader::Array() {
  const std::uint8_t lead = Lead();
  if (lead >= ShortArray && lead < ShortText) return lead - ShortArray;
  if (lead != Array16 && lead != Array32) Refuse("an array");
  return Number(lead == Array16 ? 2 : 4);
}

std::size_t Reader::Map() {
  const std::uint8_t lead = Lead();
  if (lead >= ShortMap && lead < ShortArray) return lead - ShortMap;
  if (lead == ShortArray) return 0;  // some servers write an empty map as an empty array
  if (lead != Map16 && lead != Map32) Refuse("a map");
  return Number(lead == Map16 ? 2 : 4);
}

void Reader::ReserveMemory(std::size_t count, std::size_t elementSize) {
  // Every element takes a byte at least.
  if (count > BytesLeft()) throw Error("the data ends within a list");
  if (count * elementSize > memoryLeft) throw Error("the lists are too long");
  memoryLeft -= count * elementSize;
}

void Reader::Skip() {
  // Counts what is still to come, so that no nesting is too deep.
  for (std::uint64_t left = 1; left > 0; --left) {
    const std::uint8_t lead = Lead();
    if (lead < ShortMap || lead >= ShortNegative) continue;
    if (lead < ShortArray) {
      left += 2 * (lead - ShortMap);
    } else if (lead < ShortText) {
      left += lead - ShortArray;
    } else if (IsShortText(lead)) {
      Take(lead - ShortText);
    } else if (lead >= Binary8 && lead < Extension8) {
      Take(Number(1 << (lead - Binary8)));
    } else if (lead >= Extension8 && lead < Float32) {
      Take(Number(1 << (lead - Extension8)) + 1);
    } else if (lead >= Unsigned8 && lead <= Unsigned64) {
      Take(std::size_t{1} << (lead - Unsigned8));
    } else if (lead >= Signed8 && lead <= Signed64) {
      Take(std::size_t{1} << (lead - Signed8));
    } else if (lead >= FixedExtension1 && lead <= FixedExtension16) {
      Take((std::size_t{1} << (lead - FixedExtension1)) + 1);
    } else if (lead >= Text8 && lead <= Text32) {
      Take(Number(1 << (lead - Text8)));
    } else {
      switch (lead) {
        case NilByte:
        case False:
        case True:
          break;
        case Float32:
          Take(4);
          break;
        case Float64:
          Take(8);
          break;
        case Array16:
          left += Number(2);
          break;
        case Array32:
          left += Number(4);
          break;
        case Map16:
          left += 2 * Number(2);
          break;
        case Map32:
          left += 2 * Number(4);
          break;
        default:
          Refuse("a value");
      }
    }
  }
}

std::uint8_t Reader::Lead() {
  last = next;
  return *Take(1);
}

std::uint64_t Reader::Number(int size) {
  std::uint64_t value = 0;
  for (const std::uint8_t* byte = Take(size); size > 0; --size) value = value << 8 | *byte++;
  return value;
}

const std::uint8_t* Reader::Take(std::size_t size) {
  if (size > BytesLeft()) throw Error("the data ends within a value");
  return std::exchange(next, next + size);
}

void Reader::Refuse(std::string_view expected) const {
  throw Error("byte " + std::to_string(last - begin) + " is not the start of " + std::string(expected));
}

}  // namespace Plotvane::MessagePack
