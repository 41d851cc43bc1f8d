#include "base/Random.h"

#include <algorithm>
#include <array>
#include <cstdlib>

#include <openssl/rand.h>

namespace Plotvane {

Random::Random() : engine(std::random_device{}()) {}

float Random::Between(float a, float b) {
  constexpr std::uint32_t steps = 1u << 24;
  const auto step = std::uniform_int_distribution<std::uint32_t>(0, steps)(engine);
  const float k = static_cast<float>(step) / static_cast<float>(steps);
  return std::clamp(a + (b - a) * k, std::min(a, b), std::max(a, b));
}

int Random::NextInt(int low, int high) {
  if (low == high) return low;
  if (low > high) std::swap(low, high);
  return std::uniform_int_distribution<int>(low, high - 1)(engine);
}

std::string NewGuid() {
  // A long chapter makes a hundred thousand of these: one question to the slow secure source serves many.
  static thread_local std::array<unsigned char, 4096> stock;
  static thread_local std::size_t used = stock.size();
  if (used == stock.size()) {
    // An identifier can be an account's password: a guessable one is worse than none.
    if (RAND_bytes(stock.data(), static_cast<int>(stock.size())) != 1) std::abort();
    used = 0;
  }
  unsigned char* bytes = stock.data() + used;
  used += 16;
  bytes[6] = static_cast<unsigned char>(0x40 | (bytes[6] & 0x0F));
  bytes[8] = static_cast<unsigned char>(0x80 | (bytes[8] & 0x3F));
  std::string text(36, '-');
  for (int i = 0, at = 0; i < 16; ++i) {
    if (i == 4 || i == 6 || i == 8 || i == 10) ++at;
    text[at++] = "0123456789abcdef"[bytes[i] >> 4];
    text[at++] = "0123456789abcdef"[bytes[i] & 15];
  }
  // What became an identifier does not stay behind.
  OPENSSL_cleanse(bytes, 16);
  return text;
}

}  // namespace Plotvane
