#include "base/Random.h"

#include <algorithm>
#include <array>
#include <cstdlib>
#include <span>

#include <openssl/rand.h>

namespace Plotvane {
namespace {

constexpr std::size_t GuidSize = 16;
using GuidBytes = std::span<unsigned char, GuidSize>;

/// Returns the next 16 bytes from a buffer that the cryptographic random generator fills.
GuidBytes NextSecureRandomBytes() {
  // Loading a long chapter creates a hundred thousand GUIDs, and the secure generator is slow to call. Each
  // call therefore fetches the bytes for 256 GUIDs.
  static thread_local std::array<unsigned char, 256 * GuidSize> buffer;
  static thread_local std::size_t usedSize = buffer.size();
  if (usedSize == buffer.size()) {
    // A GUID can be the password of an account: abort rather than create a predictable one.
    if (RAND_bytes(buffer.data(), static_cast<int>(buffer.size())) != 1) std::abort();
    usedSize = 0;
  }
  const auto bytes = std::span(buffer).subspan(usedSize).first<GuidSize>();
  usedSize += GuidSize;
  return bytes;
}

/// Formats 16 bytes as hexadecimal digits with dashes: "xxxxxxxx-xxxx-xxxx-xxxx-xxxxxxxxxxxx".
std::string FormatGuid(GuidBytes bytes) {
  std::string text(36, '-');
  char* next = text.data();
  for (std::size_t i = 0; i < GuidSize; ++i) {
    const bool hasDashBefore = i == 4 || i == 6 || i == 8 || i == 10;
    if (hasDashBefore) ++next;
    *next++ = "0123456789abcdef"[bytes[i] >> 4];
    *next++ = "0123456789abcdef"[bytes[i] & 15];
  }
  return text;
}

}  // namespace

Random::Random() : engine(std::random_device{}()) {}

float Random::Between(float a, float b) {
  // Use multiples of 1 / 2^24: a float has 24 significant bits and can represent all of them exactly.
  constexpr std::uint32_t StepCount = 1u << 24;
  const auto step = std::uniform_int_distribution<std::uint32_t>(0, StepCount)(engine);
  const float fraction = static_cast<float>(step) / static_cast<float>(StepCount);
  // Due to rounding errors, the result could be slightly out of range.
  return std::clamp(a + (b - a) * fraction, std::min(a, b), std::max(a, b));
}

int Random::NextInt(int min, int exclusiveMax) {
  if (min == exclusiveMax) return min;
  if (min > exclusiveMax) std::swap(min, exclusiveMax);
  return std::uniform_int_distribution<int>(min, exclusiveMax - 1)(engine);
}

// Creates a random GUID: a globally unique identifier.
std::string NewGuid() {
  const GuidBytes bytes = NextSecureRandomBytes();
  // Mark the GUID as random: version 4, variant 1.
  bytes[6] = static_cast<unsigned char>(0x40 | (bytes[6] & 0x0F));
  bytes[8] = static_cast<unsigned char>(0x80 | (bytes[8] & 0x3F));
  std::string text = FormatGuid(bytes);
  // Erase the GUID from the buffer: it may become a password.
  OPENSSL_cleanse(bytes.data(), bytes.size());
  return text;
}

}  // namespace Plotvane
