#pragma once

#include <filesystem>
#include <optional>
#include <string>
#include <vector>

struct Options {
  std::filesystem::path folder;
  /// Counted from 1.
  int episode = 1;
  int chapter = 1;
  std::optional<std::string> from;
  /// As the story's orientation says when absent.
  std::optional<std::pair<int, int>> size;
  std::optional<std::filesystem::path> script;
  std::optional<std::filesystem::path> out;
  /// Where to write what was heard; only without a window.
  std::optional<std::filesystem::path> sound;
  bool window = false;

  static const char* const Usage;
  /// None, with what is wrong in `error`.
  static std::optional<Options> Parse(const std::vector<std::string>& arguments, std::string& error);
};
