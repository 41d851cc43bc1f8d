#pragma once

#include <cstdint>
#include <random>
#include <string>

namespace Plotvane {

/// A random number generator. Code that needs random numbers receives a Random, so that tests can repeat a
/// run by using the same seed.
class Random {
 public:
  explicit Random(std::uint64_t seed) : engine(seed) {}
  /// Uses a different seed in each run.
  Random();

  /// Returns a number from `a` to `b`, both included. Either bound may be the larger one.
  float Between(float a, float b);
  /// Returns an integer from `min` to `exclusiveMax - 1`. If both bounds are equal, returns that number. The
  /// bounds may be in either order: the larger one is excluded.
  int NextInt(int min, int exclusiveMax);

 private:
  std::mt19937_64 engine;
};

/// Creates a random GUID in the form "xxxxxxxx-xxxx-4xxx-yxxx-xxxxxxxxxxxx", in lower case. It's
/// unpredictable, because it comes from a cryptographic random generator.
std::string NewGuid();

}  // namespace Plotvane
