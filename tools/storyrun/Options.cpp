#include "Options.h"

#include <algorithm>
#include <functional>
#include <map>

#include "base/Utf.h"

namespace {

bool ReadPositive(std::string_view text, int& number) {
  return (number = Plotvane::ToInt(text).value_or(0)) > 0;
}

std::optional<std::pair<int, int>> ReadSize(std::string_view text) {
  const auto cross = text.find('x');
  int width = 0, height = 0;
  if (cross == text.npos || !ReadPositive(text.substr(0, cross), width) ||
      !ReadPositive(text.substr(cross + 1), height) || std::max(width, height) > 16384)
    return {};
  return std::pair(width, height);
}

}  // namespace

const char* const Options::Usage =
    "usage: storyrun FOLDER [--episode N] [--chapter N] [--from COMMAND_ID] [--size WxH]\n"
    "                [--script FILE] [--out DIR] [--sound FILE] [--window]\n"
    "Plays a chapter of the story in FOLDER and prints what happens. See tools/storyrun/README.md.\n";

std::optional<Options> Options::Parse(const std::vector<std::string>& arguments, std::string& error) {
  Options options;
  using Value = const std::string&;
  // Each tells whether it can use its value.
  const std::map<std::string, std::function<bool(Value)>> known{
      {"--episode", [&](Value value) { return ReadPositive(value, options.episode); }},
      {"--chapter", [&](Value value) { return ReadPositive(value, options.chapter); }},
      {"--size", [&](Value value) { return (options.size = ReadSize(value)).has_value(); }},
      {"--from", [&](Value value) { return !(options.from = value)->empty(); }},
      {"--script", [&](Value value) { return !(options.script = value)->empty(); }},
      {"--out", [&](Value value) { return !(options.out = value)->empty(); }},
      {"--sound", [&](Value value) { return !(options.sound = value)->empty(); }}};
  for (std::size_t i = 0; i < arguments.size(); ++i) {
    const std::string& name = arguments[i];
    const auto option = known.find(name);
    if (name == "--window") {
      options.window = true;
    } else if (option != known.end()) {
      if (i + 1 == arguments.size()) {
        error = name + " needs a value";
        return {};
      }
      if (!option->second(arguments[++i])) {
        error = "\"" + arguments[i] + "\" is no value for " + name;
        return {};
      }
    } else if (name.starts_with("--")) {
      error = "unknown option " + name;
      return {};
    } else if (!options.folder.empty()) {
      error = "only one folder can be played, not also \"" + name + "\"";
      return {};
    } else {
      options.folder = name;
    }
  }
  if (options.folder.empty()) {
    error = "which folder?";
    return {};
  }
  return options;
}
