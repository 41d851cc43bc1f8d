#pragma once

#include <cstddef>
#include <string_view>

namespace Plotvane {

/// Whether a byte of UTF-8 text belongs to the same character as the previous byte.
inline bool IsContinuationByte(char byte) {
  return (byte & 0xC0) == 0x80;
}

// These functions take and return byte offsets.

/// Returns the start of the character that contains the given byte.
inline std::size_t CharacterStart(std::string_view text, std::size_t byteOffset) {
  while (byteOffset > 0 && IsContinuationByte(text[byteOffset])) --byteOffset;
  return byteOffset;
}

/// Returns the start of the next character, or the size of the text if there is none.
inline std::size_t NextCharacterStart(std::string_view text, std::size_t characterStart) {
  std::size_t next = characterStart + 1;
  while (next < text.size() && IsContinuationByte(text[next])) ++next;
  return next;
}

}  // namespace Plotvane
