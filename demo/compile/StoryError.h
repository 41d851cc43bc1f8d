#pragma once

#include <filesystem>
#include <functional>
#include <stdexcept>
#include <string>
#include <vector>

namespace Plotvane::Compile {

// Messages have the form that compilers use, so that editors can jump to the line:
//
//   story/1-2.txt:7: error: unknown variable "lampe"

/// An error that the writer of the story can fix.
class StoryError : public std::runtime_error {
 public:
  using std::runtime_error::runtime_error;

  /// Returns the error with its location in front. An error that already has a location is returned
  /// unchanged.
  StoryError WithLocation(const std::filesystem::path& file, int line) const;
  /// The message as it's printed.
  std::string Format() const;

 private:
  friend class ErrorCollector;
  bool isFormatted = false;
};

/// Collects the errors of independent parts of a story, so that its writer sees all of them at once.
class ErrorCollector {
 public:
  /// Runs `action` and stores the errors that it throws. Returns false if there was one.
  bool Run(const std::function<void()>& action);
  std::size_t Count() const { return messages.size(); }
  /// Throws a single error with all stored messages, one per line.
  void ThrowIfAny() const;

 private:
  std::vector<std::string> messages;
};

/// Formatted warnings, in the order in which they are printed.
using Warnings = std::vector<std::string>;

/// Returns "FILE:LINE".
std::string FormatLocation(const std::filesystem::path& file, int line);
/// `location` is "FILE:LINE".
std::string FormatWarning(const std::string& location, const std::string& message);
/// Adds a single warning for several lines: at the first location, with the number of lines. Adds nothing if
/// there is no location.
void AddSummary(const std::vector<std::string>& locations, const std::string& message, Warnings& warnings);

}  // namespace Plotvane::Compile
