#include "Options.h"

#include <algorithm>
#include <charconv>

namespace {

std::optional<int> PositiveNumber(std::string_view text) {
  int number = 0;
  auto [end, error] = std::from_chars(text.data(), text.data() + text.size(), number);
  if (error != std::errc() || end != text.data() + text.size() || number < 1) return {};
  return number;
}

std::optional<std::pair<int, int>> Size(std::string_view text) {
  auto cross = text.find('x');
  if (cross == text.npos) return {};
  auto width = PositiveNumber(text.substr(0, cross));
  auto height = PositiveNumber(text.substr(cross + 1));
  if (!width || !height || *width > 16384 || *height > 16384) return {};
  return std::pair(*width, *height);
}

}  // namespace

const char* const Options::Usage =
    "usage: storyrun FOLDER [--episode N] [--chapter N] [--from COMMAND_ID] [--size WxH]\n"
    "                [--script FILE] [--out DIR] [--sound FILE] [--window]\n"
    "Plays a chapter of the story in FOLDER and prints what happens. See tools/storyrun/README.md.\n";

std::optional<Options> Options::Parse(const std::vector<std::string>& arguments, std::string& error) {
  Options options;
  for (std::size_t i = 0; i < arguments.size(); ++i) {
    const std::string& name = arguments[i];
    if (name == "--window") {
      options.window = true;
      continue;
    }
    if (!name.starts_with("--")) {
      if (!options.folder.empty()) {
        error = "only one folder can be played, not also \"" + name + "\"";
        return {};
      }
      options.folder = name;
      continue;
    }
    const char* const withValue[] = {"--episode", "--chapter", "--from", "--size",
                                     "--script",  "--out",     "--sound"};
    if (std::ranges::find(withValue, name) == std::end(withValue)) {
      error = "unknown option " + name;
      return {};
    }
    if (i + 1 == arguments.size()) {
      error = name + " needs a value";
      return {};
    }
    const std::string& value = arguments[++i];
    bool usable = true;
    if (name == "--episode" || name == "--chapter") {
      auto number = PositiveNumber(value);
      usable = number.has_value();
      (name == "--episode" ? options.episode : options.chapter) = number.value_or(1);
    } else if (name == "--from") {
      options.from = value;
    } else if (name == "--size") {
      options.size = Size(value);
      usable = options.size.has_value();
    } else if (name == "--script") {
      options.script = value;
    } else if (name == "--sound") {
      options.sound = value;
    } else {
      options.out = value;
    }
    if (!usable) {
      error = "\"" + value + "\" is no value for " + name;
      return {};
    }
  }
  if (options.folder.empty()) {
    error = "which folder?";
    return {};
  }
  return options;
}
