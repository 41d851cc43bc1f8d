#pragma once

#include <algorithm>
#include <chrono>
#include <cstdio>
#include <cstdlib>
#include <ctime>
#include <string>
#include <vector>

#include "base/Log.h"

namespace Plotvane::Bench {

/// Keeps log messages out of the table.
inline void DisableLog() {
  Log::SetSink([](Log::Level, std::string_view) {});
}

/// Returns how long the function takes.
inline double MeasureMilliseconds(const auto& function) {
  const auto start = std::chrono::steady_clock::now();
  function();
  return std::chrono::duration<double, std::milli>(std::chrono::steady_clock::now() - start).count();
}

/// Measures the CPU time of all threads since its construction. Unlike the elapsed time, it hardly depends on
/// other running programs. On machines without a graphics card it includes drawing.
class CpuTimer {
 public:
  double Milliseconds() const { return 1000.0 * static_cast<double>(std::clock() - start) / CLOCKS_PER_SEC; }

 private:
  std::clock_t start = std::clock();
};

inline std::string FormatCpuTime(double milliseconds) {
  char text[60];
  std::snprintf(text, sizeof text, "%.1f ms CPU time", milliseconds);
  return text;
}

/// Durations of several runs. They become a row of the table that `bench/run` prints: median and maximum.
class Durations {
 public:
  void Add(double milliseconds) { durations.push_back(milliseconds); }

  void PrintRow(const std::string& name, const std::string& note = "") {
    std::ranges::sort(durations);
    const double median = durations[durations.size() / 2];
    std::printf("%-50s %10.3f %10.3f  %s\n", name.c_str(), median, durations.back(), note.c_str());
    std::fflush(stdout);
  }

 private:
  std::vector<double> durations;
};

/// Calls the function once to warm up, then measures `runs` calls and prints a row of the table.
inline void Measure(const std::string& name, int runs, const auto& function, const std::string& note = "") {
  function();
  Durations durations;
  for (int i = 0; i < runs; ++i) durations.Add(MeasureMilliseconds(function));
  durations.PrintRow(name, note);
}

/// Returns the value. If it is null or has no value, prints the error and exits.
auto Require(auto value, const std::string& error) {
  if (value) return value;
  std::fprintf(stderr, "%s\n", error.c_str());
  std::exit(1);
}

}  // namespace Plotvane::Bench
