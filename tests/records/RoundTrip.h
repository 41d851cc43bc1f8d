#pragma once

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

/// The part of `CheckRoundTrip` that doesn't depend on the type of the value.
inline void CheckRoundTripResult(std::string_view expectedHex, const Bytes& encoded, bool isDecodedEqual,
                                 std::size_t bytesLeft) {
  SCOPED_TRACE(expectedHex);
  EXPECT_EQ(encoded, ParseHex(expectedHex));
  EXPECT_TRUE(isDecodedEqual);
  EXPECT_EQ(bytesLeft, 0u);
}

/// Checks that the value is encoded to these bytes and decoded from them. `hex` is parsed by `ParseHex`.
template <class R>
void CheckRoundTrip(std::string_view hex, const R& value) {
  const Bytes bytes = ParseHex(hex);
  R decoded;
  MessagePack::Reader in(bytes);
  Codec::Read(in, decoded);
  CheckRoundTripResult(hex, Encode(value), decoded == value, in.BytesLeft());
}

}  // namespace Plotvane::Records
