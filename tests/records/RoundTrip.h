#pragma once

#include <gtest/gtest.h>

#include "records/Codec.h"

namespace Plotvane::Records {

/// Parses hexadecimal bytes. Texts among them stand in single quotes.
inline Bytes ParseHex(std::string_view text) {
  Bytes bytes;
  for (std::size_t i = 0; i < text.size(); ++i) {
    if (text[i] == ' ') continue;
    if (text[i] == '\'') {
      for (++i; text[i] != '\''; ++i) bytes.push_back(static_cast<std::uint8_t>(text[i]));
    } else {
      bytes.push_back(static_cast<std::uint8_t>(std::stoi(std::string(text.substr(i++, 2)), nullptr, 16)));
    }
  }
  return bytes;
}

inline void Compare(std::string_view text, const Bytes& written, bool isReadBack, std::size_t left) {
  SCOPED_TRACE(text);
  EXPECT_EQ(written, ParseHex(text));
  EXPECT_TRUE(isReadBack);
  EXPECT_EQ(left, 0u);
}

/// Expects that the value is encoded to these bytes and decoded from them.
template <class R>
void CheckRoundTrip(std::string_view text, const R& value) {
  const Bytes bytes = ParseHex(text);
  R decoded;
  MessagePack::Reader in(bytes);
  Codec::Read(in, decoded);
  Compare(text, Encode(value), decoded == value, in.BytesLeft());
}

}  // namespace Plotvane::Records
