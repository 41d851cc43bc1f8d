#pragma once

#include <cstdint>
#include <optional>
#include <stdexcept>
#include <string>

#include "base/Codecs.h"
#include "base/Utf.h"

namespace Plotvane {

/// Thrown if a file is corrupt, so that the rest of it can't be read.
struct CorruptDataError : std::runtime_error {
  using std::runtime_error::runtime_error;
};

/// Reads the numbers and strings of a file in order. All functions throw CorruptDataError if the data is
/// incomplete.
class BinaryInput {
 public:
  explicit BinaryInput(ByteView bytes) : remaining(bytes) {}

  std::uint8_t ReadByte() { return TakeBytes(1)[0]; }

  std::uint32_t ReadUnsigned(int byteCount = 4) {
    const ByteView bytes = TakeBytes(byteCount);
    std::uint32_t number = 0;
    for (int i = 0; i < byteCount; ++i) number |= std::uint32_t{bytes[i]} << 8 * i;
    return number;
  }

  /// Reads the number of elements that follow. `nameForErrors`: what is counted, for example "types".
  std::size_t ReadCount(const char* nameForErrors) {
    const auto count = ReadOptionalCount();
    if (!count) throw CorruptDataError(std::string("negative number of ") + nameForErrors);
    return *count;
  }

  /// Like `ReadCount`, for lists that can be null. Null is stored as a negative number.
  std::optional<std::size_t> ReadOptionalCount() {
    const auto count = static_cast<std::int32_t>(ReadUnsigned());
    if (count < 0) return std::nullopt;
    // Every element takes up at least one byte. Without this check, a corrupt count could exhaust memory.
    if (static_cast<std::size_t>(count) > remaining.size()) throw CorruptDataError("unexpected end of data");
    return static_cast<std::size_t>(count);
  }

  std::string ReadString() { return SanitizeUtf8(AsText(TakeBytes(ReadStringLength()))); }

 private:
  /// Reads a length in LEB128: 7 bits per byte, least significant first. The high bit is set in all bytes but
  /// the last.
  std::uint32_t ReadStringLength() {
    std::uint32_t length = 0;
    for (int shift = 0;; shift += 7) {
      const std::uint8_t byte = ReadByte();
      const bool exceeds31Bits = shift == 28 && byte > 0x07;
      if (exceeds31Bits) throw CorruptDataError("impossible text length");
      length |= std::uint32_t{byte & 0x7Fu} << shift;
      const bool isLastByte = byte < 0x80;
      if (isLastByte) return length;
    }
  }

  ByteView TakeBytes(std::size_t size) {
    if (size > remaining.size()) throw CorruptDataError("unexpected end of data");
    const ByteView bytes = remaining.first(size);
    remaining = remaining.subspan(size);
    return bytes;
  }

  ByteView remaining;
};

}  // namespace Plotvane
