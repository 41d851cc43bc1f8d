#pragma once

#include <cstddef>
#include <cstdint>
#include <optional>
#include <span>
#include <string>
#include <string_view>
#include <vector>

namespace Plotvane {

using Bytes = std::vector<std::uint8_t>;
using ByteView = std::span<const std::uint8_t>;

inline ByteView AsBytes(std::string_view text) {
  return {reinterpret_cast<const std::uint8_t*>(text.data()), text.size()};
}
inline std::string_view AsText(ByteView bytes) {
  return {reinterpret_cast<const char*>(bytes.data()), bytes.size()};
}

/// Whether deflated data has the header and checksum of zlib.
enum class DeflateFormat { Zlib, Raw };

Bytes Deflate(ByteView data, DeflateFormat form, int level = 9);

/// None when the stream is damaged, ends early or would give more than `limit` bytes.
std::optional<Bytes> Inflate(ByteView data, DeflateFormat form, std::size_t limit);

/// `before` is the checksum of what stands in front of the data.
std::uint32_t Crc32(ByteView data, std::uint32_t before = 0);

/// 16 bytes.
Bytes Md5Digest(ByteView data);
/// The same as 32 lower-case hexadecimal digits.
std::string Md5Hex(ByteView data);

/// The standard alphabet, padded.
std::string ToBase64(ByteView data);

/// For addresses and forms: every byte that `isKept` refuses becomes a "%" with two digits.
std::string PercentEncode(std::string_view text, bool (*isKept)(char));
/// Keeps the letters, digits and signs that mean themselves everywhere in an address.
std::string PercentEncode(std::string_view text);
/// Whether the path leads to the web. Any other is one of this machine.
bool IsWebAddress(std::string_view path);

/// Formats with a decimal point and up to seven digits, whatever the system's locale.
std::string FormatFloat(float number);

}  // namespace Plotvane
