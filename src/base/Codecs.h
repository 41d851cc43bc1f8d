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

/// `Zlib`: the compressed data with zlib's header and checksum. `Raw`: only the compressed data.
enum class DeflateFormat { Zlib, Raw };

Bytes Deflate(ByteView data, DeflateFormat format, int level = 9);

/// Returns no value if the data is corrupt or incomplete, or if its uncompressed size exceeds `limit` bytes.
std::optional<Bytes> Inflate(ByteView data, DeflateFormat format, std::size_t limit);

/// To compute a checksum incrementally, pass the result for the previous chunks as `previous`.
std::uint32_t Crc32(ByteView data, std::uint32_t previous = 0);

/// Returns the MD5 digest, which has 16 bytes.
Bytes Md5Digest(ByteView data);
/// Returns the MD5 digest as 32 lower-case hexadecimal digits.
std::string Md5Hex(ByteView data);

/// Encodes with the standard alphabet and padding.
std::string ToBase64(ByteView data);

/// Encodes text for URLs and forms: each byte for which `isAllowed` returns false becomes "%" and two
/// hexadecimal digits.
std::string PercentEncode(std::string_view text, bool (*isAllowed)(char));
/// Encodes everything except the characters that never need encoding in a URL: ASCII letters, digits and
/// "-._~".
std::string PercentEncode(std::string_view text);
/// Whether the path is an http or https URL. Otherwise it is a local path.
bool IsWebAddress(std::string_view path);

/// Formats a number with up to seven significant digits and a decimal point, independently of the system's
/// locale.
std::string FormatFloat(float number);

}  // namespace Plotvane
