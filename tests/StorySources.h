#pragma once

#include <cstdlib>
#include <filesystem>
#include <string>

#include <gtest/gtest.h>

#include "TemporaryFolder.h"
#include "base/Codecs.h"
#include "platform/files/Files.h"

namespace Plotvane {

/// A writer at work: the sources of the small story in tests/cove, which can be changed and compiled again.
/// Needs the definitions COMPILE_STORY and SOURCE_FOLDER and a build that depends on compile-story.
struct StorySources {
  const TemporaryFolder folder;
  const std::filesystem::path sources = folder.path / "sources", published = folder.path / "published";
  /// For a server to hand out.
  const std::filesystem::path package = published / "package";

  StorySources() { std::filesystem::copy(SOURCE_FOLDER "/tests/cove", sources); }

  void Replace(const char* file, const std::string& old, const std::string& with) const {
    std::string text = Read(sources / file);
    const std::size_t at = text.find(old);
    ASSERT_NE(at, text.npos) << old;
    Write(sources / file, text.replace(at, old.size(), with));
  }
  /// Nothing of what was published before is left. Returns what the build says.
  std::string Compile() const {
    std::filesystem::remove_all(published);
    const std::filesystem::path said = folder.path / "said";
    const std::string command = "\"" COMPILE_STORY "\" '" + sources.native() +
                                "' \"" SOURCE_FOLDER "/demo\" '" + published.native() + "' 2> '" +
                                said.native() + "'";
    return std::system(command.c_str()) < 0 ? "it can't be run" : Read(said);
  }

  static std::string Read(const std::filesystem::path& file) {
    return std::string(AsText(Files::Read(file).value()));
  }
  static void Write(const std::filesystem::path& file, std::string_view text) {
    ASSERT_FALSE(Files::Write(file, AsBytes(text)));
  }
};

}  // namespace Plotvane
