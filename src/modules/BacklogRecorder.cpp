#include "modules/BacklogRecorder.h"

#include <utility>

#include "resources/LocalFileStore.h"
#include "story/RichText.h"

namespace Plotvane {

void BacklogRecorder::Load(const std::string& path) {
  filePath = path;
  storedText = store.ReadText(path).value_or("");
}

void BacklogRecorder::Save(const Engine::Target& position) {
  FinishLine();
  bool isReplayed = !position || *position == engine.StateID() || engine.Timeline().HasEvent(*position);
  store.WriteText(filePath, isReplayed ? storedText : storedText + pendingText);
}

void BacklogRecorder::Clear() {
  storedText.clear();
  pendingText.clear();
  newLine.reset();
}

std::string BacklogRecorder::GetText() {
  FinishLine();
  return storedText + pendingText;
}

void BacklogRecorder::PrepareResources(const CommandList&, IResourceRequests&) {
  FinishLine();
  storedText += pendingText;
  pendingText.clear();
}

void BacklogRecorder::OnStateStart(CommandTimeline&, const CommandList&, IResources&) {
  pendingText.clear();
  newLine.reset();
}

void BacklogRecorder::UpdateModule(CommandTimeline&, float) {
  FinishLine();
}

bool BacklogRecorder::Apply(CommandTimeline& timeline, const CommandPtr& command, IResources&) {
  if (auto text = std::dynamic_pointer_cast<Commands::UI::Text>(command)) {
    timeline.AddEvent("", text->startTime, [this, text](float) { Record(text); });
  }
  return false;
}

void BacklogRecorder::Record(const std::shared_ptr<Commands::UI::Text>& text) {
  // A line that is shown again at once, only to change its look, has been read once.
  if (text->disableTyping && text->text == lastText) return;
  FinishLine();
  lastText = text->text;
  newLine = text;
}

void BacklogRecorder::FinishLine() {
  auto text = std::exchange(newLine, nullptr);
  if (!text) return;
  std::string speaker = engine.ReplaceVariables(text->speaker);
  std::string line = engine.ReplaceVariables(text->text);
  if (!speaker.empty()) line = speaker + ": " + line;
  if (japaneseMode) line = JapaneseTextWrap::Wrap(RichText(line).GetPlainText(), jpCharsPerLine);
  pendingText += line + "\n";
}

}  // namespace Plotvane
