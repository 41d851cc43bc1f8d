#pragma once

#include <cstddef>
#include <string_view>

namespace Plotvane {

/// Whether a byte of UTF-8 text belongs to the same character as the previous byte.
inline bool IsContinuationByte(char byte) {
  return (byte & 0xC0) == 0x80;
}

/// Returns the first byte of the character that the given byte belongs to.
inline std::size_t CharacterStart(std::string_view text, std::size_t byte) {
  while (byte > 0 && IsContinuationByte(text[byte])) --byte;
  return byte;
}

/// Returns the first byte of the next character, or the size of the text if there is none. `byte`: the first
/// byte of a character.
inline std::size_t NextCharacterStart(std::string_view text, std::size_t byte) {
  ++byte;
  while (byte < text.size() && IsContinuationByte(text[byte])) ++byte;
  return byte;
}

}  // namespace Plotvane
