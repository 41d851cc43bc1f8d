#pragma once

#include <algorithm>
#include <cstdint>
#include <optional>
#include <stdexcept>
#include <string>

#include "base/Codecs.h"
#include "base/Utf.h"

namespace Plotvane {

/// The file can't be read any further.
struct CorruptDataError : std::runtime_error {
  using std::runtime_error::runtime_error;
};

class BinaryInput {
 public:
  explicit BinaryInput(ByteView bytes) : rest(bytes) {}

  std::uint32_t Number(int size = 4) {
    ByteView bytes = Take(size);
    std::uint32_t value = 0;
    for (int i = 0; i < size; ++i) value |= std::uint32_t{bytes[i]} << 8 * i;
    return value;
  }
  std::uint8_t Byte() { return Take(1)[0]; }

  /// The number of things to come, each of which takes a byte or more.
  std::size_t Count(const char* what) {
    const auto count = CountOrNone();
    if (!count) throw CorruptDataError(std::string("negative number of ") + what);
    return *count;
  }
  /// A negative number of things stands for none at all, not even an empty list.
  std::optional<std::size_t> CountOrNone() {
    const auto count = static_cast<std::int32_t>(Number());
    if (count < 0) return std::nullopt;
    if (static_cast<std::size_t>(count) > rest.size()) throw CorruptDataError("data ends early");
    return static_cast<std::size_t>(count);
  }

  std::string Text() {
    std::uint32_t length = 0;
    for (int shift = 0;; shift += 7) {
      const std::uint8_t byte = Byte();
      if (shift == 28 && byte > 0x07) throw CorruptDataError("impossible text length");
      length |= std::uint32_t{byte & 0x7Fu} << shift;
      if (byte < 0x80) break;
    }
    const std::string_view text = AsText(Take(length));
    const bool ascii = std::ranges::all_of(text, [](char c) { return static_cast<signed char>(c) >= 0; });
    return ascii ? std::string(text) : SanitizeUtf8(text);
  }

 private:
  ByteView Take(std::size_t size) {
    if (size > rest.size()) throw CorruptDataError("data ends early");
    ByteView taken = rest.first(size);
    rest = rest.subspan(size);
    return taken;
  }

  ByteView rest;
};

}  // namespace Plotvane
