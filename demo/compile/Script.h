#pragma once

#include <filesystem>
#include <map>
#include <string>
#include <string_view>
#include <vector>

#include "Value.h"

namespace Plotvane::Compile {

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
};

/// The text behind the first word, which is taken off.
std::string_view TakeWord(std::string_view& text);

}  // namespace Plotvane::Compile
