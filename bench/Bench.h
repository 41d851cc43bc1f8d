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

/// What the program tells of its doings has no place in the table.
inline void HideMessages() {
  Log::SetSink([](Log::Level, std::string_view) {});
}

inline double Milliseconds(const auto& work) {
  const auto start = std::chrono::steady_clock::now();
  work();
  return std::chrono::duration<double, std::milli>(std::chrono::steady_clock::now() - start).count();
}

/// What the processor worked in all threads since this was made. Unlike the time that passes it hardly
/// depends on what else runs, and it counts the drawing of machines without a graphics card.
class Work {
 public:
  double Milliseconds() const { return 1000.0 * static_cast<double>(std::clock() - start) / CLOCKS_PER_SEC; }
  static std::string Note(double milliseconds) {
    char text[60];
    std::snprintf(text, sizeof text, "%.1f ms of work", milliseconds);
    return text;
  }

 private:
  std::clock_t start = std::clock();
};

/// How long something took, run after run: one line of the table that all benchmarks fill together.
class Times {
 public:
  void Add(double milliseconds) { times.push_back(milliseconds); }

  void Print(const std::string& what, const std::string& note = "") {
    std::ranges::sort(times);
    std::printf("%-50s %10.3f %10.3f  %s\n", what.c_str(), times[times.size() / 2], times.back(),
                note.c_str());
    std::fflush(stdout);
  }

 private:
  std::vector<double> times;
};

/// Does the work once to warm up, then as often as asked.
inline void Measure(const std::string& what, int runs, const auto& work, const std::string& note = "") {
  work();
  Times times;
  for (int i = 0; i < runs; ++i) times.Add(Milliseconds(work));
  times.Print(what, note);
}

/// What a benchmark can't do without: the value, or the end with the reason.
auto Need(auto value, const std::string& error) {
  if (value) return value;
  std::fprintf(stderr, "%s\n", error.c_str());
  std::exit(1);
}

}  // namespace Plotvane::Bench
