#pragma once

#include <memory>
#include <set>
#include <string>
#include <vector>

#include "engine/Module.h"
#include "platform/files/Journal.h"
#include "story/commands/UI.h"

namespace Plotvane {

class LocalFileStore;

/// Keeps the lines that the reader has seen, each with the position up to which it was read: whatever
/// position is gone on from, the backlog holds the lines before it, once and as they were read.
///
/// The lines of earlier evenings are a text file. Beside it a journal takes what each new position adds.
class BacklogRecorder : public Engine::Module {
 public:
  /// Width of the lines in Japanese mode, in 16-bit units.
  static constexpr int jpCharsPerLine = 18;

  BacklogRecorder(Engine& engine, LocalFileStore& store) : engine(engine), store(store) {}

  /// Lines are wrapped as Japanese is.
  bool japaneseMode = false;

  /// Reads what was kept under this path up to a position, and keeps the lines there from now on.
  void Load(const std::string& path, const Engine::Target& position);
  /// The reader may go on from here.
  void Mark(const Engine::Target& position);
  /// Hands what was marked to the store. To be done before the position itself is saved.
  void Save();
  /// Forgets all lines, in the file too.
  void Clear();
  /// All lines, each followed by a line feed.
  std::string GetText();

  bool Apply(CommandTimeline& timeline, const CommandPtr& command, IResources& resources) override;
  void UpdateModule(CommandTimeline& timeline, float seconds) override;

 private:
  void Record(const CommandTimeline& timeline, const std::shared_ptr<Commands::UI::Text>& text);
  void FinishLine();
  /// Makes all lines the text file, with a new journal.
  void Rewrite();

  Engine& engine;
  LocalFileStore& store;
  std::string filePath;
  /// Added to by the store's thread. Whoever else uses it asks the store to finish first.
  std::shared_ptr<Journal> journal;
  std::string text;
  /// How much of it the text file holds.
  std::size_t fileLength = 0;
  /// Records of the journal that are still to be written, and how much of the text they and it hold.
  std::vector<Bytes> marks;
  std::size_t markedLength = 0;

  /// The position lies behind lines of its own moment: until it is reached again, these are known.
  Engine::Target knownUntil;
  /// A file of an older program has left out the lines of the state in which reading goes on.
  bool lacksState = false;
  /// Written down once all of its moment has happened, with the variables as the reader sees them.
  std::shared_ptr<Commands::UI::Text> newLine;
  std::string lastText;
  /// Since the reader has done something.
  std::set<std::shared_ptr<Commands::UI::Text>> shownLines;
};

}  // namespace Plotvane
