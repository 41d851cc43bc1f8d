#pragma once

#include <array>
#include <filesystem>
#include <map>
#include <string>
#include <string_view>
#include <vector>

#include "Value.h"

namespace Plotvane::Compile {

/// Of the story; the first is the one in which it is written.
inline constexpr std::array<std::string_view, 3> Languages{"en", "ru", "ja"};

/// A line of a script with the translations that stand indented below it.
struct Line {
  std::string text;
  std::map<std::string, std::string> translations;
  int number = 0;

  /// In that language, or as the story was written.
  const std::string& In(const std::string& language) const;
};

/// A named part: "== name" and the lines below it. The lines before the first one have no name.
struct Section {
  std::string name;
  std::vector<Line> lines;
};

struct Script {
  std::filesystem::path file;
  std::vector<Section> sections;

  static Script Read(const std::filesystem::path& file);
  const Section* Find(std::string_view name) const;
  /// A mistake when a line stands above the first part.
  void CheckParts() const;
  /// "1-1.txt:12"
  std::string PlaceOf(const Line& line) const { return file.string() + ":" + std::to_string(line.number); }

  /// Does something with a line of this script; mistakes are told with its place.
  template <class Action>
  void At(const Line& line, const Action& action) const {
    try {
      action();
    } catch (const Mistake& mistake) {
      throw mistake.At(file, line.number);
    }
  }
};

/// The text behind the first word, which is taken off.
std::string_view TakeWord(std::string_view& text);

}  // namespace Plotvane::Compile
