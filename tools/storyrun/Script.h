#pragma once

#include <array>
#include <istream>
#include <optional>
#include <string>
#include <string_view>
#include <vector>

/// What a reader does, one action a line: the second of played time, the action and its arguments.
///
///   1.5 tap 360 200     pixels from the lower left corner
///   2   key escape      or space, enter, tab, left, right, up, down
///   3   shot name       writes name.png
///   9   end
struct Script {
  static constexpr std::array<std::string_view, 8> Keys{"escape", "space", "left",  "right",
                                                        "up",     "down",  "enter", "tab"};

  struct Action {
    enum class Kind { Tap, Key, Shot, End };
    double time;
    Kind kind;
    float x = 0, y = 0;
    /// Of the key or the picture.
    std::string name;
  };
  /// In the order of their times.
  std::vector<Action> actions;

  /// Empty lines and those that begin with "#" are skipped. None, with what is wrong in `error`.
  static std::optional<Script> Read(std::istream& file, std::string& error);
};
