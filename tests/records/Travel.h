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

/// The value has this form, and comes back from it.
template <class R>
void Check(std::string_view text, const R& value) {
  SCOPED_TRACE(text);
  const Bytes bytes = Parse(text);
  EXPECT_EQ(Encode(value), bytes);
  R decoded;
  MessagePack::Reader in(bytes);
  Codec::Read(in, decoded);
  EXPECT_TRUE(decoded == value);
  EXPECT_EQ(in.Left(), 0u);
}

}  // namespace Plotvane::Records
