#pragma once

#include <filesystem>
#include <optional>
#include <string>
#include <vector>

/// Command line of storyrun.
struct Options {
  std::filesystem::path folder;
  /// Counted from 1.
  int episode = 1;
  int chapter = 1;
  /// Command or state at which to start.
  std::optional<std::string> from;
  /// Width and height in pixels. By default, the story's orientation decides.
  std::optional<std::pair<int, int>> size;
  std::optional<std::filesystem::path> script;
  /// Folder for screenshots.
  std::optional<std::filesystem::path> out;
  /// WAV file for the audio output. Works only without a window.
  std::optional<std::filesystem::path> sound;
  bool window = false;

  static const char* const Usage;
  static std::optional<Options> Parse(const std::vector<std::string>& arguments, std::string& error);
};
