#pragma once

#include <string>

#include "engine/Module.h"
#include "story/commands/UI.h"

namespace Plotvane {

class LocalFileStore;

/// Keeps the lines that the reader has seen, and keeps them in a file.
class BacklogRecorder : public Engine::Module {
 public:
  /// Width of the lines in Japanese mode, in 16-bit units.
  static constexpr int jpCharsPerLine = 18;

  BacklogRecorder(Engine& engine, LocalFileStore& store) : engine(engine), store(store) {}

  /// Lines are wrapped as Japanese is.
  bool japaneseMode = false;

  /// Reads what was kept under this path, and keeps the lines there from now on.
  void Load(const std::string& path);
  /// Keeps the lines up to a saved position (none is the start of the chapter). Those of the state in which
  /// reading will go on are left out: they are recorded again when it is replayed.
  void Save(const Engine::Target& position);
  void Clear();
  /// All lines, each followed by a line feed.
  std::string GetText();

  void PrepareResources(const CommandList& commands, IResourceRequests& requests) override;
  bool Apply(CommandTimeline& timeline, const CommandPtr& command, IResources& resources) override;
  void OnStateStart(CommandTimeline& timeline, const CommandList& commands, IResources& resources) override;
  void UpdateModule(CommandTimeline& timeline, float seconds) override;

 private:
  void Record(const std::shared_ptr<Commands::UI::Text>& text);
  void FinishLine();

  Engine& engine;
  LocalFileStore& store;
  /// Lines of the states already left, and those of the present one.
  std::string storedText;
  std::string pendingText;
  /// Written down once all of its moment has happened, with the variables as the reader sees them.
  std::shared_ptr<Commands::UI::Text> newLine;
  std::string filePath;
  std::string lastText;
};

}  // namespace Plotvane
