#pragma once

#include <cstdint>
#include <random>
#include <string>

namespace Plotvane {

/// The source of chance, passed to whoever needs it. The same seed gives the same run.
class Random {
 public:
  explicit Random(std::uint64_t seed) : engine(seed) {}
  /// Seeded by the system.
  Random();

  /// Both ends may come out; the bounds stand in either order.
  float Between(float a, float b);
  /// The upper bound is excluded, unless both are equal. The bounds may be in either order.
  int NextInt(int low, int high);

 private:
  std::mt19937_64 engine;
};

/// A fresh identifier from the system's secure source, "xxxxxxxx-xxxx-4xxx-yxxx-xxxxxxxxxxxx" in lower case.
std::string NewGuid();

}  // namespace Plotvane
