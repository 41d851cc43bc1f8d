#pragma once

#include <ostream>
#include <string>
#include <utility>
#include <vector>

#include "modules/Content.h"

/// Writes what happens in a story, one line an event, and stands in for the reader where there is no screen.
class StoryLines : public Plotvane::Engine::Module,
                   public Plotvane::Content::IUiHost,
                   public Plotvane::Content::IListener {
 public:
  StoryLines(Plotvane::Engine& engine, std::ostream& out) : engine(engine), out(out) {}

  /// Whether the story has come to rest and expects something of the reader.
  bool IsWaiting() const { return waiting; }
  /// Takes the first answer offered. Whether there was any.
  bool Answer();
  using Words = std::vector<std::string>;
  /// Why the story is over; empty while it is not.
  const Words& End() const { return end; }
  /// How many lines there are so far.
  int Count() const { return count; }
  /// Writes a line after all that happened before.
  void Write(const Words& words);

  void PrepareResources(const Plotvane::CommandList& commands, Plotvane::IResourceRequests& requests) override;
  bool Apply(Plotvane::CommandTimeline& timeline, const Plotvane::CommandPtr& command,
             Plotvane::IResources& resources) override;
  void OnStateStart(Plotvane::CommandTimeline& timeline, const Plotvane::CommandList& commands,
                    Plotvane::IResources& resources) override;
  void UpdateModule(Plotvane::CommandTimeline& timeline, float seconds) override;

  void SetTextBoxVisible(bool) override {}
  void SetText(const std::string& speaker, const std::string& text) override;
  void SetBackgroundAlpha(float) override {}
  void CompleteTyping() override {}
  bool IsTypingDone() override { return true; }
  void SetAutoIcon(bool) override {}
  void SetReadyIcon(bool visible) override { waiting = visible; }
  void ClearQuestions() override { questions.clear(); }
  void AddQuestion(const std::string& text, const std::string& purchaseID, Action onChoice) override;
  void CloseDialogs() override { dialogs.clear(); }
  void ShowMessage(const std::string& title, const std::string& text, Action onClose) override;
  void ShowYesNoModal(const std::string& title, const std::string& text, Action onYes, Action onNo) override;

  void OnInput(const Plotvane::Engine::Target&) override {}
  bool OnChoice(const std::string&, const std::string&, const std::string&) override { return true; }
  void OnChapterEnd(const std::string&) override { end = {"chapter"}; }
  void OnJumpToChapter(const std::string&, const std::string& nextChapterId) override;
  void OnEpisodeEnd(const std::string&) override { end = {"episode"}; }
  void OnPause(bool) override {}

 private:
  struct Line {
    Words words;
    /// Written with the values that its variables have once the story rests.
    std::shared_ptr<Plotvane::Commands::UI::Text> text;
  };

  void Hold(Line line);
  void HoldVariables();
  void WriteHeld();
  void Print(const Words& words);

  Plotvane::Engine& engine;
  std::ostream& out;
  Plotvane::Engine::Variables variables;
  /// What happened since the reader could last look. Of the texts and loops among it only the last stays.
  std::vector<Line> held;
  Words shownText;
  std::vector<Action> questions;
  std::vector<Action> dialogs;
  Words end;
  int count = 0;
  bool stateIsNew = false;
  bool started = false;
  bool waiting = false;
};
