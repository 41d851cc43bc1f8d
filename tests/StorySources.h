#pragma once

#include <cstdlib>
#include <filesystem>
#include <string>

#include <gtest/gtest.h>

#include "TemporaryFolder.h"
#include "base/Codecs.h"
#include "platform/files/Files.h"

namespace Plotvane {

/// Copy of the small story in tests/cove. Tests can change and compile it, like a writer does. Requires the
/// definitions COMPILE_STORY and SOURCE_FOLDER and a build that depends on compile-story.
struct StorySources {
  const TemporaryFolder folder;
  const std::filesystem::path sources = folder.path / "sources";
  /// Contains the compiled story.
  const std::filesystem::path outputFolder = folder.path / "published";
  /// Folder for `demo-server --files`.
  const std::filesystem::path package = outputFolder / "package";

  StorySources() { std::filesystem::copy(SOURCE_FOLDER "/tests/cove", sources); }

  void Replace(const char* file, const std::string& old, const std::string& with) const {
    std::string text = Read(sources / file);
    const std::size_t position = text.find(old);
    ASSERT_NE(position, text.npos) << file << " doesn't contain \"" << old << "\"";
    Write(sources / file, text.replace(position, old.size(), with));
  }
  /// Compiles the story. The result replaces all files in `outputFolder`. Returns the compiler's errors and
  /// warnings, or an empty string.
  std::string CompileToOutputFolder() const {
    std::filesystem::remove_all(outputFolder);
    const std::filesystem::path messages = folder.path / "messages";
    const std::string command = "\"" COMPILE_STORY "\" '" + sources.native() +
                                "' \"" SOURCE_FOLDER "/demo\" '" + outputFolder.native() + "' 2> '" +
                                messages.native() + "'";
    return std::system(command.c_str()) < 0 ? "can't run compile-story" : Read(messages);
  }

  static std::string Read(const std::filesystem::path& file) {
    return std::string(AsText(Files::Read(file).value()));
  }
  static void Write(const std::filesystem::path& file, std::string_view text) {
    ASSERT_EQ(Files::Write(file, AsBytes(text)), std::error_code());
  }
};

}  // namespace Plotvane
