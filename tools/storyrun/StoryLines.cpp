#include "StoryLines.h"

#include <algorithm>

#include "story/commands/Audio.h"
#include "story/commands/UI.h"

using namespace Plotvane;

namespace {

/// Line breaks and tabs would end the line or the word.
std::string OnOneLine(const std::string& text) {
  std::string result;
  for (char c : text) {
    if (c == '\n') {
      result += "\\n";
    } else if (c == '\t') {
      result += "\\t";
    } else {
      result += c;
    }
  }
  return result;
}

const char* SoundKind(const Command& command) {
  if (dynamic_cast<const Commands::Audio::PlayBGM*>(&command)) return "music";
  if (dynamic_cast<const Commands::Audio::PlayAmbient*>(&command)) return "ambient";
  if (dynamic_cast<const Commands::Audio::PlaySFX*>(&command)) return "effect";
  if (dynamic_cast<const Commands::Audio::PlayVoice*>(&command)) return "voice";
  return nullptr;
}

bool IsLoop(const StoryLines::Words& words) {
  return words.size() > 1 && (words[1] == "music" || words[1] == "ambient");
}

}  // namespace

void StoryLines::Print(const Words& words) {
  ++count;
  for (std::size_t i = 0; i < words.size(); ++i) out << (i > 0 ? "\t" : "") << OnOneLine(words[i]);
  out << "\n";
}

void StoryLines::HoldVariables() {
  const Engine::Variables& now = engine.GetVariables();
  if (now == variables) return;
  for (const auto& [name, value] : now) {
    auto old = variables.find(name);
    if (old == variables.end() || old->second != value) held.push_back({{"var", name, value}, nullptr});
  }
  variables = now;
}

void StoryLines::Hold(Line line) {
  HoldVariables();
  std::erase_if(held, [&](const Line& other) {
    return line.text ? other.text != nullptr : IsLoop(line.words) && IsLoop(other.words) && line.words[1] == other.words[1];
  });
  held.push_back(std::move(line));
}

void StoryLines::WriteHeld() {
  HoldVariables();
  for (const Line& line : std::exchange(held, {})) {
    if (line.text) {
      shownText = {"text", engine.ReplaceVariables(line.text->speaker), engine.ReplaceVariables(line.text->text)};
    }
    Print(line.text ? shownText : line.words);
  }
}

void StoryLines::Write(const Words& words) {
  WriteHeld();
  Print(words);
}

bool StoryLines::Answer() {
  if (dialogs.empty() && questions.empty()) return false;
  // An answer may bring the next question or clear the present ones.
  Action answer;
  if (!dialogs.empty()) {
    answer = std::move(dialogs.back());
    dialogs.pop_back();
  } else {
    answer = questions.front();
  }
  answer();
  return true;
}

void StoryLines::PrepareResources(const CommandList&, IResourceRequests&) { stateIsNew = true; }

void StoryLines::OnStateStart(CommandTimeline&, const CommandList&, IResources&) {
  if (!std::exchange(stateIsNew, false) || engine.StateID().empty()) return;
  if (!std::exchange(started, true)) variables = engine.GetVariables();
  Write({"state", engine.StateID()});
}

bool StoryLines::Apply(CommandTimeline& timeline, const CommandPtr& command, IResources&) {
  if (auto text = std::dynamic_pointer_cast<Commands::UI::Text>(command)) {
    timeline.AddEvent("", command->startTime, [this, text](float) { Hold({{}, text}); });
  } else if (std::dynamic_pointer_cast<Commands::UI::WaitInput>(command)) {
    timeline.AddEvent("", command->startTime, [this, &timeline, command](float) {
      if (!timeline.IsPassing()) Write({"wait", command->id});
    });
  } else if (const char* kind = SoundKind(*command)) {
    Words words{"sound", kind, std::static_pointer_cast<Commands::Audio::PlayCommand>(command)->name};
    timeline.AddEvent("", command->startTime, [this, &timeline, words](float) {
      if (IsLoop(words) || !timeline.IsPassing()) Hold({words, nullptr});
    });
  }
  return false;
}

void StoryLines::UpdateModule(CommandTimeline&, float) { WriteHeld(); }

void StoryLines::SetText(const std::string& speaker, const std::string& text) {
  // A new text is held already; what else comes is the one on the screen with a variable that has changed.
  Words words{"text", speaker, text};
  bool isNew = std::ranges::any_of(held, [](const Line& line) { return line.text != nullptr; });
  if (isNew || words == shownText) return;
  shownText = words;
  Write(words);
}

void StoryLines::AddQuestion(const std::string& text, const std::string& purchaseID, Action onChoice) {
  Write({"choice", text, purchaseID});
  questions.push_back(std::move(onChoice));
}

void StoryLines::ShowMessage(const std::string& title, const std::string& text, Action onClose) {
  Write({"popup", title, text});
  dialogs.push_back(std::move(onClose));
}

void StoryLines::ShowYesNoModal(const std::string& title, const std::string& text, Action onYes, Action) {
  Write({"popup", title, text});
  dialogs.push_back(std::move(onYes));
}

void StoryLines::OnJumpToChapter(const std::string&, const std::string& nextChapterId) {
  end = {"jump", nextChapterId};
}
