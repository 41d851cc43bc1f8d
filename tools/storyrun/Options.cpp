#include "Options.h"

#include <algorithm>
#include <functional>

#include "base/Utf.h"

namespace {

constexpr int MaxWindowSize = 16384;

/// An option that is followed by a value.
struct ValueOption {
  const char* name;
  /// Describes valid values in error messages.
  const char* expected;
  /// Stores the value. Returns false if it is invalid.
  std::function<bool(const std::string& value)> parse;
};

/// Returns false if the text isn't a number above 0.
bool ParsePositive(std::string_view text, int& number) {
  number = Plotvane::ToInt(text).value_or(0);
  return number > 0;
}

/// Parses a size such as "720x1280".
bool ParseSize(std::string_view text, std::optional<std::pair<int, int>>& size) {
  const std::size_t separator = text.find('x');
  if (separator == text.npos) return false;
  int width = 0, height = 0;
  const bool isValid = ParsePositive(text.substr(0, separator), width) &&
                       ParsePositive(text.substr(separator + 1), height) &&
                       std::max(width, height) <= MaxWindowSize;
  if (isValid) size = {width, height};
  return isValid;
}

template <class T>
bool ParseText(const std::string& text, std::optional<T>& result) {
  result = text;
  return !text.empty();
}

std::vector<ValueOption> ValueOptions(Options& options) {
  using Value = const std::string&;
  const char* const number = "a number above 0";
  return {{"--episode", number, [&](Value value) { return ParsePositive(value, options.episode); }},
          {"--chapter", number, [&](Value value) { return ParsePositive(value, options.chapter); }},
          {"--size", "WxH", [&](Value value) { return ParseSize(value, options.size); }},
          {"--from", "COMMAND_ID", [&](Value value) { return ParseText(value, options.from); }},
          {"--script", "FILE", [&](Value value) { return ParseText(value, options.script); }},
          {"--out", "DIR", [&](Value value) { return ParseText(value, options.out); }},
          {"--sound", "FILE", [&](Value value) { return ParseText(value, options.sound); }}};
}

}  // namespace

const char* const Options::Usage =
    "usage: storyrun FOLDER [--episode N] [--chapter N] [--from COMMAND_ID] [--size WxH]\n"
    "                [--script FILE] [--out DIR] [--sound FILE] [--window]\n"
    "Plays a chapter of the story in FOLDER and prints what happens. See tools/storyrun/README.md.\n";

/// Parses the command line. If it is invalid, returns no value and sets `error`.
std::optional<Options> Options::Parse(const std::vector<std::string>& arguments, std::string& error) {
  Options options;
  const std::vector<ValueOption> valueOptions = ValueOptions(options);
  for (std::size_t i = 0; i < arguments.size(); ++i) {
    const std::string& argument = arguments[i];
    const auto option = std::ranges::find(valueOptions, argument, &ValueOption::name);
    if (argument == "--window") {
      options.window = true;
    } else if (option != valueOptions.end()) {
      ++i;
      if (i == arguments.size()) {
        error = argument + " needs a value";
        return {};
      }
      if (!option->parse(arguments[i])) {
        error =
            "invalid value \"" + arguments[i] + "\" for " + argument + " (expected " + option->expected + ")";
        return {};
      }
    } else if (argument.starts_with("-")) {
      error = "unknown option " + argument;
      return {};
    } else if (!options.folder.empty()) {
      error = "unexpected argument \"" + argument + "\"; there can be only one FOLDER";
      return {};
    } else {
      options.folder = argument;
    }
  }
  if (options.folder.empty()) {
    error = "missing FOLDER";
    return {};
  }
  return options;
}
