#pragma once

#include <map>
#include <ostream>
#include <string>
#include <utility>
#include <vector>

#include "modules/Content.h"

/// Writes a line for each event of a story. Must be registered before all other modules.
class StoryEventWriter : public Plotvane::Engine::Module,
                         public Plotvane::Engine::VariablesListener,
                         public Plotvane::Content::IListener {
 public:
  using Words = std::vector<std::string>;

  StoryEventWriter(Plotvane::Engine& engine, std::ostream& out) : engine(engine), out(out) {}

  /// Why the story is over, once; empty while it is not.
  Words TakeEnd() { return std::exchange(end, {}); }
  /// How many lines there are so far.
  int Count() const { return count; }
  bool HasBegun(const std::string& state) const { return begun.contains(state); }
  /// How often the present state has begun.
  int Visits() const { return visits; }
  /// Writes a line after all that happened before.
  void Write(const Words& words);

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
    Words words;
    /// Written with the values that its variables have once the story rests.
    TextPtr text;
  };

  void Hold(Line line);
  void HoldVariables();
  void WriteHeld();
  void Print(const Words& words);
  Words Filled(const TextPtr& text) const;

  Plotvane::Engine& engine;
  std::ostream& out;
  Plotvane::Engine::Variables variables;
  /// What happened since the reader could last look. Of the texts and loops among it only the last stays.
  std::vector<Line> held;
  TextPtr shownText;
  Words shownWords;
  Words end;
  /// How often each state has begun.
  std::map<std::string, int> begun;
  int visits = 0, count = 0;
  bool stateIsNew = false;
  bool started = false;
};
