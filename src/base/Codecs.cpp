#include "base/Codecs.h"

#include <algorithm>
#include <charconv>
#include <limits>

#include <openssl/evp.h>
#include <zlib.h>

namespace Plotvane {
namespace {

constexpr std::size_t Piece = 64 * 1024;
constexpr std::size_t MostInput = std::numeric_limits<uInt>::max();

int WindowBits(DeflateFormat form) {
  return form == DeflateFormat::Zlib ? MAX_WBITS : -MAX_WBITS;
}

/// Hands the stream its next input; zlib counts in 32 bits, files may be longer.
void Feed(z_stream& stream, ByteView& rest) {
  if (stream.avail_in > 0 || rest.empty()) return;
  const std::size_t count = std::min(rest.size(), MostInput);
  stream.next_in = const_cast<Bytef*>(rest.data());
  stream.avail_in = static_cast<uInt>(count);
  rest = rest.subspan(count);
}

}  // namespace

Bytes Deflate(ByteView data, DeflateFormat form, int level) {
  z_stream stream{};
  if (deflateInit2(&stream, level, Z_DEFLATED, WindowBits(form), 8, Z_DEFAULT_STRATEGY) != Z_OK) return {};
  Bytes out;
  int result = Z_OK;
  while (result != Z_STREAM_END) {
    Feed(stream, data);
    const std::size_t used = out.size();
    out.resize(used + Piece);
    stream.next_out = out.data() + used;
    stream.avail_out = Piece;
    result = deflate(&stream, data.empty() ? Z_FINISH : Z_NO_FLUSH);
    out.resize(out.size() - stream.avail_out);
  }
  deflateEnd(&stream);
  return out;
}

std::optional<Bytes> Inflate(ByteView data, DeflateFormat form, std::size_t limit) {
  z_stream stream{};
  if (inflateInit2(&stream, WindowBits(form)) != Z_OK) return std::nullopt;
  Bytes out;
  int result = Z_OK;
  while (result == Z_OK && out.size() <= limit) {
    Feed(stream, data);
    const std::size_t used = out.size();
    out.resize(used + Piece);
    stream.next_out = out.data() + used;
    stream.avail_out = Piece;
    result = inflate(&stream, Z_NO_FLUSH);
    out.resize(out.size() - stream.avail_out);
  }
  inflateEnd(&stream);
  if (result != Z_STREAM_END || out.size() > limit) return std::nullopt;
  return out;
}

std::uint32_t Crc32(ByteView data, std::uint32_t before) {
  if (data.empty()) return before;
  return static_cast<std::uint32_t>(crc32_z(before, data.data(), data.size()));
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
  std::string out;
  out.reserve((data.size() + 2) / 3 * 4);
  for (std::size_t i = 0; i < data.size(); i += 3) {
    const std::size_t count = std::min<std::size_t>(3, data.size() - i);
    std::uint32_t group = 0;
    for (std::size_t k = 0; k < 3; ++k) group = group << 8 | (k < count ? data[i + k] : 0u);
    for (std::size_t k = 0; k < 4; ++k) out += k <= count ? Alphabet[group >> (18 - 6 * k) & 63] : '=';
  }
  return out;
}

bool IsWebAddress(std::string_view path) {
  return path.starts_with("http://") || path.starts_with("https://");
}

std::string PercentEncode(std::string_view text, bool (*isKept)(char)) {
  std::string out;
  for (const char c : text) {
    const auto byte = static_cast<unsigned char>(c);
    if (isKept(c)) {
      out += c;
    } else {
      out += {'%', "0123456789ABCDEF"[byte >> 4], "0123456789ABCDEF"[byte & 15]};
    }
  }
  return out;
}

std::string PercentEncode(std::string_view text) {
  return PercentEncode(text, [](char c) {
    const bool isLetter = (c >= 'a' && c <= 'z') || (c >= 'A' && c <= 'Z');
    return isLetter || (c >= '0' && c <= '9') || std::string_view("-._~").find(c) != std::string_view::npos;
  });
}

std::string FormatFloat(float number) {
  char text[32];
  return {text, std::to_chars(std::begin(text), std::end(text), number, std::chars_format::general, 7).ptr};
}

}  // namespace Plotvane
