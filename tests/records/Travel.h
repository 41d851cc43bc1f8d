#pragma once

#include <gtest/gtest.h>

#include "records/Codec.h"

namespace Plotvane::Records {

/// Bytes in hexadecimal, with the texts among them in quotes.
inline Bytes Parse(std::string_view text) {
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
  EXPECT_EQ(written, Parse(text));
  EXPECT_TRUE(isReadBack);
  EXPECT_EQ(left, 0u);
}

/// The value has this form, and comes back from it.
template <class R>
void Check(std::string_view text, const R& value) {
  const Bytes bytes = Parse(text);
  R decoded;
  MessagePack::Reader in(bytes);
  Codec::Read(in, decoded);
  Compare(text, Encode(value), decoded == value, in.Left());
}

}  // namespace Plotvane::Records
