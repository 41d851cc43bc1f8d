#include "StoryError.h"

#include <algorithm>
#include <set>

#include "Value.h"

namespace Plotvane::Compile {

StoryError StoryError::WithLocation(const std::filesystem::path& file, int line) const {
  if (isFormatted) return *this;
  StoryError located(FormatLocation(file, line) + ": error: " + what());
  located.isFormatted = true;
  return located;
}

std::string StoryError::Format() const {
  return isFormatted ? what() : std::string("error: ") + what();
}

bool ErrorCollector::Run(const std::function<void()>& action) {
  try {
    action();
    return true;
  } catch (const StoryError& error) {
    const std::string text = error.Format();
    for (const std::string_view message : Split(text, '\n')) {
      // An error in a stage is found again by each part that uses the stage.
      if (std::ranges::count(messages, message) == 0) messages.emplace_back(message);
    }
    return false;
  }
}

void ErrorCollector::ThrowIfAny() const {
  if (messages.empty()) return;
  std::string text;
  for (const std::string& message : messages) text += (text.empty() ? "" : "\n") + message;
  StoryError error(text);
  error.isFormatted = true;
  throw error;
}

std::string FormatLocation(const std::filesystem::path& file, int line) {
  return file.string() + ":" + std::to_string(line);
}

std::string FormatWarning(const std::string& location, const std::string& message) {
  return location + ": warning: " + message;
}

void AddSummary(const std::vector<std::string>& locations, const std::string& message, Warnings& warnings) {
  if (locations.empty()) return;
  // A line of a stage has the same location in all parts that use the stage.
  const std::size_t lineCount = std::set(locations.begin(), locations.end()).size();
  const std::string count = lineCount > 1 ? " (in " + std::to_string(lineCount) + " lines)" : "";
  warnings.push_back(FormatWarning(locations.front(), message + count));
}

}  // namespace Plotvane::Compile
