#pragma once

#include <source_location>
#include <string>

#include <gtest/gtest.h>

#include "records/Codec.h"

namespace Plotvane::Records {

/// Parses bytes from hexadecimal numbers and texts in single quotes. For example, "A2'id' 05" is A2 69 64 05.
inline Bytes ParseHex(std::string_view text) {
  Bytes bytes;
  std::size_t position = 0;
  while (position < text.size()) {
    if (text[position] == ' ') {
      ++position;
    } else if (text[position] == '\'') {
      const std::size_t textBegin = position + 1;
      const std::size_t textEnd = text.find('\'', textBegin);
      const ByteView quoted = AsBytes(text.substr(textBegin, textEnd - textBegin));
      bytes.insert(bytes.end(), quoted.begin(), quoted.end());
      position = textEnd + 1;
    } else {
      const std::string digits(text.substr(position, 2));
      bytes.push_back(static_cast<std::uint8_t>(std::stoi(digits, nullptr, 16)));
      position += 2;
    }
  }
  return bytes;
}

/// Writes bytes in the notation of `ParseHex`, with each text on a line of its own. A failed comparison then
/// shows only the lines that differ.
inline std::string FormatHex(const Bytes& bytes) {
  constexpr std::uint8_t shortText = 0xA0, shortTextMask = 0xE0, lengthMask = 0x1F;
  std::string result;
  std::size_t position = 0;
  while (position < bytes.size()) {
    const std::uint8_t byte = bytes[position++];
    result += "0123456789ABCDEF"[byte / 16];
    result += "0123456789ABCDEF"[byte % 16];
    const std::size_t length = byte & lengthMask;
    const bool isText = (byte & shortTextMask) == shortText && length <= bytes.size() - position;
    if (!isText) {
      result += ' ';
      continue;
    }
    result += "'" + std::string(AsText(ByteView(bytes).subspan(position, length))) + "'\n";
    position += length;
  }
  return result;
}

/// The part of `CheckRoundTrip` that doesn't depend on the type of the value.
inline void CheckRoundTripResult(std::string_view expectedHex, const Bytes& encoded, bool isDecodedEqual,
                                 std::size_t bytesLeft, const std::source_location& caller) {
  const testing::ScopedTrace trace(caller.file_name(), static_cast<int>(caller.line()), expectedHex);
  EXPECT_EQ(FormatHex(encoded), FormatHex(ParseHex(expectedHex)));
  EXPECT_TRUE(isDecodedEqual) << "the decoded record has other values";
  EXPECT_EQ(bytesLeft, 0u);
}

/// Checks that the value is encoded to these bytes and decoded from them. `hex` is parsed by `ParseHex`.
template <class R>
void CheckRoundTrip(std::string_view hex, const R& value,
                    const std::source_location& caller = std::source_location::current()) {
  const Bytes bytes = ParseHex(hex);
  R decoded;
  MessagePack::Reader in(bytes);
  Codec::Read(in, decoded);
  CheckRoundTripResult(hex, Encode(value), decoded == value, in.BytesLeft(), caller);
}

}  // namespace Plotvane::Records
