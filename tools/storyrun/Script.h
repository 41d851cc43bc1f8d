#pragma once

#include <array>
#include <istream>
#include <optional>
#include <string>
#include <string_view>
#include <vector>

/// Input of a simulated player. Each line of the file is an action: the played time in seconds, the kind and
/// its arguments.
///
///   1.5 tap 360 200     pixels from the lower left corner
///   2   key escape      or space, enter, tab, left, right, up, down
///   3   shot name       saves a screenshot as name.png
///   9   end
struct Script {
  static constexpr std::array<std::string_view, 8> Keys{"escape", "space", "left",  "right",
                                                        "up",     "down",  "enter", "tab"};

  struct Action {
    enum class Kind { Tap, Key, Shot, End };
    double time;
    Kind kind;
    /// Position of a tap.
    float x = 0, y = 0;
    /// Name of the key or the screenshot.
    std::string name;
  };
  /// Sorted by time.
  std::vector<Action> actions;

  /// Skips empty lines and those that begin with "#".
  static std::optional<Script> Read(std::istream& file, std::string& error);
};
