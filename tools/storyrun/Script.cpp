#include "Script.h"

#include <algorithm>
#include <cmath>
#include <sstream>

namespace {

/// Returns no value if the line isn't a valid action.
std::optional<Script::Action> ReadAction(const std::string& line) {
  using Kind = Script::Action::Kind;
  std::istringstream words(line);
  Script::Action action{};
  std::string kind;
  if (!(words >> action.time >> kind) || !std::isfinite(action.time) || action.time < 0) return {};
  if (kind == "tap") {
    action.kind = Kind::Tap;
    if (!(words >> action.x >> action.y)) return {};
  } else if (kind == "key") {
    action.kind = Kind::Key;
    if (!(words >> action.name) || std::ranges::count(Script::Keys, action.name) == 0) return {};
  } else if (kind == "shot") {
    action.kind = Kind::Shot;
    // A name with a slash could write outside of the output folder.
    if (!(words >> action.name) || action.name.find('/') != std::string::npos) return {};
  } else if (kind == "end") {
    action.kind = Kind::End;
  } else {
    return {};
  }
  std::string surplus;
  if (words >> surplus) return {};
  return action;
}

}  // namespace

/// Reads a script, which has an action on each line. If a line is invalid, returns no value and sets `error`.
std::optional<Script> Script::Read(std::istream& file, std::string& error) {
  Script script;
  std::string line;
  for (int number = 1; std::getline(file, line); ++number) {
    auto start = line.find_first_not_of(" \t\r");
    if (start == std::string::npos || line[start] == '#') continue;
    auto action = ReadAction(line);
    if (!action) {
      error = "line " + std::to_string(number) + ": invalid action \"" + line +
              "\"; expected a time in seconds, then tap X Y, key NAME, shot NAME or end";
      return {};
    }
    script.actions.push_back(*action);
  }
  std::ranges::stable_sort(script.actions, {}, &Script::Action::time);
  return script;
}
