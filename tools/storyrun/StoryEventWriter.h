#pragma once

#include <map>
#include <ostream>
#include <string>
#include <utility>
#include <vector>

#include "modules/Content.h"

/// Writes a line for each event of a story. Must be registered before all other modules.
///
/// A state can show several texts or start several pieces of music before the player sees the next frame.
/// Only the last of them is written.
class StoryEventWriter : public Plotvane::Engine::Module,
                         public Plotvane::Engine::VariablesListener,
                         public Plotvane::Content::IListener {
 public:
  /// Fields of a line; they are separated by tabs.
  using Fields = std::vector<std::string>;

  StoryEventWriter(Plotvane::Engine& engine, std::ostream& out) : engine(engine), out(out) {}

  /// Returns why the story has ended, such as {"jump", "2"}. Empty if it hasn't ended since the last call.
  Fields ConsumeEnd() { return std::exchange(end, {}); }
  int LineCount() const { return lineCount; }
  bool HasStarted(const std::string& state) const { return startsByState.contains(state); }
  /// How often the current state has started.
  int CurrentStateStarts() const { return currentStateStarts; }
  /// Writes a line, after those of all events so far.
  void Write(const Fields& fields);

  void PrepareResources(const Plotvane::CommandList& commands,
                        Plotvane::IResourceRequests& requests) override;
  bool Apply(Plotvane::CommandTimeline& timeline, const Plotvane::CommandPtr& command,
             Plotvane::IResources& resources) override;
  void OnStateStart(Plotvane::CommandTimeline& timeline, const Plotvane::CommandList& commands,
                    Plotvane::IResources& resources) override;
  void UpdateModule(Plotvane::CommandTimeline& timeline, float seconds) override;
  void OnVariablesChanged(const Plotvane::Engine::Variables& variables) override;

  void OnChapterEnd(const std::string&) override { end = {"chapter"}; }
  void OnJumpToChapter(const std::string&, const std::string& next) override { end = {"jump", next}; }
  void OnEpisodeEnd(const std::string&) override { end = {"episode"}; }

 private:
  using TextPtr = std::shared_ptr<Plotvane::Commands::UI::Text>;
  struct Line {
    /// Empty for a text.
    Fields fields;
    /// Null for other events. Variables in a text are replaced only when the line is written, because the
    /// state may still change them.
    TextPtr text;
  };

  void AddTextEvents(Plotvane::CommandTimeline& timeline, const Plotvane::CommandPtr& command);
  void AddInputEvents(Plotvane::CommandTimeline& timeline, const Plotvane::CommandPtr& command);
  void AddSoundEvent(Plotvane::CommandTimeline& timeline, const Plotvane::CommandPtr& command);

  void AddPendingText(const TextPtr& text);
  void AddPendingSound(const Fields& fields);
  void AddPendingVariables();
  void WritePendingLines();
  void WriteLine(const Fields& fields);
  Fields FormatText(const TextPtr& text) const;

  Plotvane::Engine& engine;
  std::ostream& out;
  /// Values that were written last.
  Plotvane::Engine::Variables variables;
  /// Events since the last frame.
  std::vector<Line> pendingLines;
  /// The text on the screen, and how it was written last.
  TextPtr shownText;
  Fields shownFields;
  Fields end;
  std::map<std::string, int> startsByState;
  int currentStateStarts = 0;
  int lineCount = 0;
  /// Whether a state was prepared, but hasn't started yet.
  bool isStateNew = false;
  bool hasStoryStarted = false;
};
