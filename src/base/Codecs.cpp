#include "base/Codecs.h"

#include <algorithm>
#include <charconv>
#include <limits>

#include <openssl/evp.h>
#include <zlib.h>

namespace Plotvane {
namespace {

/// The output buffer grows by this many bytes at a time.
constexpr std::size_t OutputChunkSize = 64 * 1024;
/// zlib stores the input size in 32 bits, but files may be larger.
constexpr std::size_t MaxInputChunkSize = std::numeric_limits<uInt>::max();

/// zlib's parameter for the size of the sliding window. A negative size means raw data.
int WindowBits(DeflateFormat format) {
  return format == DeflateFormat::Zlib ? MAX_WBITS : -MAX_WBITS;
}

/// If the stream has consumed its input, moves the next chunk from `remainingInput` to the stream.
void RefillInput(z_stream& stream, ByteView& remainingInput) {
  if (stream.avail_in > 0 || remainingInput.empty()) return;
  const std::size_t size = std::min(remainingInput.size(), MaxInputChunkSize);
  stream.next_in = const_cast<Bytef*>(remainingInput.data());
  stream.avail_in = static_cast<uInt>(size);
  remainingInput = remainingInput.subspan(size);
}

/// Runs one step of zlib's `deflate` or `inflate` and appends its output. Returns zlib's result code.
int ProcessChunk(int (*deflateOrInflate)(z_streamp, int), z_stream& stream, int flush, Bytes& output) {
  const std::size_t previousSize = output.size();
  output.resize(previousSize + OutputChunkSize);
  stream.next_out = output.data() + previousSize;
  stream.avail_out = OutputChunkSize;
  const int result = deflateOrInflate(&stream, flush);
  output.resize(output.size() - stream.avail_out);
  return result;
}

}  // namespace

// Compresses data with zlib.
Bytes Deflate(ByteView data, DeflateFormat format, int level) {
  constexpr int DefaultMemoryLevel = 8;
  z_stream stream{};
  const int initResult =
      deflateInit2(&stream, level, Z_DEFLATED, WindowBits(format), DefaultMemoryLevel, Z_DEFAULT_STRATEGY);
  if (initResult != Z_OK) return {};
  Bytes output;
  int result = Z_OK;
  while (result != Z_STREAM_END) {
    RefillInput(stream, data);
    result = ProcessChunk(deflate, stream, data.empty() ? Z_FINISH : Z_NO_FLUSH, output);
  }
  deflateEnd(&stream);
  return output;
}

// Decompresses data with zlib. Returns no value if the data is corrupt, or if the result would be larger than
// `limit` bytes.
std::optional<Bytes> Inflate(ByteView data, DeflateFormat format, std::size_t limit) {
  z_stream stream{};
  if (inflateInit2(&stream, WindowBits(format)) != Z_OK) return std::nullopt;
  Bytes output;
  int result = Z_OK;
  while (result == Z_OK && output.size() <= limit) {
    RefillInput(stream, data);
    result = ProcessChunk(inflate, stream, Z_NO_FLUSH, output);
  }
  inflateEnd(&stream);
  if (result != Z_STREAM_END || output.size() > limit) return std::nullopt;
  return output;
}

std::uint32_t Crc32(ByteView data, std::uint32_t previous) {
  if (data.empty()) return previous;
  return static_cast<std::uint32_t>(crc32_z(previous, data.data(), data.size()));
}

Bytes Md5Digest(ByteView data) {
  Bytes digest(16);
  EVP_Digest(data.data(), data.size(), digest.data(), nullptr, EVP_md5(), nullptr);
  return digest;
}

std::string Md5Hex(ByteView data) {
  std::string text;
  for (const std::uint8_t byte : Md5Digest(data)) {
    text += "0123456789abcdef"[byte >> 4];
    text += "0123456789abcdef"[byte & 15];
  }
  return text;
}

std::string ToBase64(ByteView data) {
  constexpr std::string_view Alphabet = "ABCDEFGHIJKLMNOPQRSTUVWXYZabcdefghijklmnopqrstuvwxyz0123456789+/";
  std::string text;
  text.reserve((data.size() + 2) / 3 * 4);
  // Each group of 3 bytes becomes 4 characters of 6 bits.
  for (std::size_t i = 0; i < data.size(); i += 3) {
    const std::size_t byteCount = std::min<std::size_t>(3, data.size() - i);
    std::uint32_t group = 0;
    for (std::size_t k = 0; k < 3; ++k) group = group << 8 | (k < byteCount ? data[i + k] : 0u);
    for (std::size_t k = 0; k < 4; ++k) {
      const bool isPadding = k > byteCount;
      text += isPadding ? '=' : Alphabet[group >> (18 - 6 * k) & 63];
    }
  }
  return text;
}

bool IsWebAddress(std::string_view path) {
  return path.starts_with("http://") || path.starts_with("https://");
}

// Encodes text for a URL: each byte for which `isAllowed` returns false becomes "%" and two hexadecimal
// digits.
std::string PercentEncode(std::string_view text, bool (*isAllowed)(char)) {
  std::string encoded;
  for (const char c : text) {
    if (isAllowed(c)) {
      encoded += c;
    } else {
      const auto byte = static_cast<unsigned char>(c);
      encoded += {'%', "0123456789ABCDEF"[byte >> 4], "0123456789ABCDEF"[byte & 15]};
    }
  }
  return encoded;
}

std::string PercentEncode(std::string_view text) {
  return PercentEncode(text, [](char c) {
    const bool isLetter = (c >= 'a' && c <= 'z') || (c >= 'A' && c <= 'Z');
    const bool isDigit = c >= '0' && c <= '9';
    const bool isUnreservedPunctuation = c == '-' || c == '.' || c == '_' || c == '~';
    return isLetter || isDigit || isUnreservedPunctuation;
  });
}

std::string FormatFloat(float number) {
  constexpr int Digits = 7;
  char text[32];
  const auto [end, error] =
      std::to_chars(std::begin(text), std::end(text), number, std::chars_format::general, Digits);
  return {text, end};
}

}  // namespace Plotvane
