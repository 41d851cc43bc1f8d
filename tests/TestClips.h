#pragma once

#include <cstdlib>
#include <filesystem>
#include <string>

#include <gtest/gtest.h>

namespace Plotvane::Testing {

/// Creates a media file with ffmpeg. `arguments` describe its input and encoding.
inline void MakeClip(const std::filesystem::path& file, const std::string& arguments) {
  const std::string command = "ffmpeg -nostdin -v error -y " + arguments + " '" + file.native() + "'";
  ASSERT_EQ(std::system(command.c_str()), 0) << command;
}

/// Arguments for a clip with 10 frames per second. The lower half is blue. The upper half is red, and green
/// from `change` on.
inline std::string TwoColorClip(int width, int height, double seconds, double change) {
  const std::string half = std::to_string(height / 2);
  return "-f lavfi -i \"color=red:s=" + std::to_string(width) + "x" + std::to_string(height) +
         ":r=10:d=" + std::to_string(seconds) + ",drawbox=y=" + half + ":c=blue:t=fill,drawbox=h=" + half +
         ":c=lime:t=fill:enable='gte(t," + std::to_string(change - 0.01) + ")',format=yuv444p\"";
}

}  // namespace Plotvane::Testing
