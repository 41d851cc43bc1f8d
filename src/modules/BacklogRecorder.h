#pragma once

#include <string>

#include "engine/Module.h"

namespace Plotvane {

class LocalFileStore;

/// Keeps the lines that the reader has seen, and keeps them in a file.
class BacklogRecorder : public Engine::Module {
 public:
  /// Width of the lines in Japanese mode, in 16-bit units.
  static int jpCharsPerLine;

  BacklogRecorder(Engine& engine, LocalFileStore& store) : engine(engine), store(store) {}

  /// Lines are wrapped as Japanese is.
  bool japaneseMode = false;

  /// Reads what was kept under this path, and keeps the lines there from now on.
  void Load(const std::string& path);
  /// Keeps the lines of the states already left. Those of the present one are recorded again on return.
  void Save();
  void Clear();
  /// All lines, each followed by a line feed.
  std::string GetText() const { return storedText + pendingText; }

  void PrepareResources(const CommandList& commands, IResourceRequests& requests) override;
  bool Apply(CommandTimeline& timeline, const CommandPtr& command, IResources& resources) override;
  void OnStateStart(CommandTimeline& timeline, const CommandList& commands, IResources& resources) override;

 private:
  void Record(const std::string& speaker, const std::string& text, bool disableTyping);

  Engine& engine;
  LocalFileStore& store;
  std::string storedText;
  std::string pendingText;
  std::string filePath;
  std::string lastText;
};

}  // namespace Plotvane
