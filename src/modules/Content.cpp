#include "modules/Content.h"

#include <algorithm>
#include <utility>

#include "base/Utf.h"
#include "story/PlaybackSettings.h"

namespace Plotvane {

namespace {

/// The clock counts as arrived when less than this is left, in seconds.
constexpr float NearEnd = 0.01f;

}  // namespace

void Content::SetUiHost(IUiHost* host) {
  uiHost = host;
  if (!uiHost) return;
  uiHost->SetTextBoxVisible(false);
  uiHost->SetReadyIcon(false);
}

// --- Commands

bool Content::Apply(CommandTimeline& timeline, const CommandPtr& command, IResources&) {
  if (!uiHost) return false;

  // What waits for the player is of no interest where a jump only passes by.
  auto addReached = [&](auto call) {
    timeline.AddEvent(command->id, command->startTime, [this, &timeline, call](float) {
      if (uiHost && !timeline.IsPassing()) call();
    });
  };

  if (auto text = std::dynamic_pointer_cast<Commands::UI::Text>(command)) {
    timeline.AddEvent(text->id, text->startTime, [this, text](float) { ShowText(text); });
  } else if (std::dynamic_pointer_cast<Commands::UI::HideText>(command)) {
    timeline.AddEvent(command->id, command->startTime, [this](float) { textShown = false; });
  } else if (auto input = std::dynamic_pointer_cast<Commands::UI::WaitInput>(command)) {
    addReached([this, input] { waitTarget = input->nextID; });
    timeline.AddSegment();
  } else if (auto choice = std::dynamic_pointer_cast<Commands::UI::Choice>(command)) {
    addReached([this, choice] { OfferChoice(choice); });
  } else if (auto popup = std::dynamic_pointer_cast<Commands::UI::Popup>(command)) {
    SuspendAutoMode();
    std::string afterPopup = Command::NewId();
    addReached([this, popup, afterPopup] { ShowPopup(*popup, afterPopup); });
    timeline.AddSegment();
    timeline.AddMarker(afterPopup);
  } else if (auto question = std::dynamic_pointer_cast<Commands::UI::PopupYesNo>(command)) {
    addReached([this, question] { ShowYesNo(*question); });
    timeline.AddSegment();
  } else if (std::dynamic_pointer_cast<Commands::UI::ChapterEnd>(command)) {
    addReached([this, command] {
      SetAutoMode(false);
      if (listener) listener->OnChapterEnd(command->id);
    });
    timeline.AddSegment();
  } else if (auto jump = std::dynamic_pointer_cast<Commands::UI::JumpToChapter>(command)) {
    addReached([this, jump] {
      SetAutoMode(false);
      if (listener) listener->OnJumpToChapter(jump->id, jump->chapterId);
    });
    timeline.AddSegment();
  } else if (std::dynamic_pointer_cast<Commands::UI::EpisodeEnd>(command)) {
    addReached([this, command] {
      SetAutoMode(false);
      if (listener) listener->OnEpisodeEnd(command->id);
    });
    timeline.AddSegment();
  } else {
    return false;
  }
  return true;
}

void Content::ShowText(const std::shared_ptr<Commands::UI::Text>& text) {
  if (!uiHost) return;
  textShown = true;
  currentText = text;
  shownSpeaker = engine.ReplaceVariables(text->speaker);
  shownText = engine.ReplaceVariables(text->text);
  uiHost->SetText(shownSpeaker, shownText);
  textBoxVisible = true;
  uiHost->SetTextBoxVisible(true);
  autoCountdown = std::max(autoMinDelay, autoDelayPerChar * static_cast<float>(Utf16Length(shownText)));
  typingBegins = !text->disableTyping && engine.IsPlaying() && typingEnabled;
  if (!typingBegins) uiHost->CompleteTyping();
}

void Content::OfferChoice(const std::shared_ptr<Commands::UI::Choice>& choice) {
  if (!choice->condition.empty() && !engine.CheckCondition(choice->condition)) return;
  SuspendAutoMode();
  choicesShown = true;
  uiHost->AddQuestion(engine.ReplaceVariables(choice->text), choice->purchaseID,
                      [this, choice] { SelectChoice(*choice); });
}

void Content::SelectChoice(const Commands::UI::Choice& choice) {
  if (!engine.IsPlaying() || !choice.nextID || choice.nextID->empty()) return;
  if (listener && !listener->OnChoice(choice.id, *choice.nextID, choice.purchaseID)) return;
  ContinueAt(*choice.nextID);
  ResumeAutoMode();
}

void Content::ShowPopup(const Commands::UI::Popup& popup, const std::string& afterPopup) {
  ++openPopups;
  uiHost->ShowMessage(popup.title, popup.text, [this, afterPopup] {
    --openPopups;
    ContinueAt(afterPopup);
    if (!choicesShown) ResumeAutoMode();
  });
}

void Content::ShowYesNo(const Commands::UI::PopupYesNo& popup) {
  ++openPopups;
  auto answer = [this](const Engine::Target& target) {
    return [this, target] {
      --openPopups;
      if (target && !target->empty()) ContinueAt(*target);
    };
  };
  uiHost->ShowYesNoModal(popup.title, popup.text, answer(popup.nextYesID), answer(popup.nextNoID));
}

void Content::ContinueAt(const std::string& target) {
  if (engine.IsPlaying()) {
    engine.Jump(target);
  } else {
    pendingTarget = target;
  }
}

void Content::OnStateStart(CommandTimeline&, const CommandList&, IResources&) {
  held = false;
  textShown = false;
  waitTarget.reset();
  currentText.reset();
  shownSpeaker.clear();
  shownText.clear();
  pendingTarget.reset();
  if (!uiHost) return;
  if (std::exchange(choicesShown, false)) uiHost->ClearQuestions();
  if (std::exchange(openPopups, 0) > 0) uiHost->CloseDialogs();
}

// --- The reader

bool Content::OnInput(int, int, int, int) {
  if (autoMode && stopAutoOnTap) {
    SetAutoMode(false);
    return true;
  }
  return Advance();
}

bool Content::IsBlockingInput() {
  return !held && IsAnswerDue();
}

bool Content::IsAnswerDue() const {
  return choicesShown || openPopups > 0 || pendingTarget;
}

bool Content::Advance() {
  if (engine.IsPreparing()) return false;
  if (held) {
    SetPaused(false);
    return IsAnswerDue();
  }
  if (!engine.IsPlaying() || choicesShown || openPopups > 0) return false;
  bool moved = engine.FinishSpan();
  if (uiHost && !uiHost->IsTypingDone()) {
    uiHost->CompleteTyping();
    return true;
  }
  if (moved) return true;
  if (!waitTarget) return false;
  Engine::Target target = std::exchange(waitTarget, std::nullopt);
  if (listener) listener->OnInput(target);
  engine.Jump(target);
  return true;
}

void Content::PauseIfRunning() {
  if (engine.IsPlaying()) SetPaused(true);
}

void Content::SetPaused(bool paused) {
  engine.SetPaused(paused);
  if (listener) listener->OnPause(paused);
  held = paused;
}

void Content::UpdateModule(CommandTimeline& timeline, float) {
  typingBegins = false;
  bool visible = textShown && !held;
  if (visible != textBoxVisible) {
    textBoxVisible = visible;
    if (uiHost) uiHost->SetTextBoxVisible(visible);
  }
  if (pendingTarget && engine.IsPlaying()) {
    engine.Jump(std::exchange(pendingTarget, std::nullopt));
    return;
  }

  bool ready = timeline.GetRemaining() < NearEnd && (!uiHost || uiHost->IsTypingDone());
  if (uiHost && ready != readyIconShown) {
    readyIconShown = ready;
    uiHost->SetReadyIcon(ready);
  }
  if (autoMode && !engine.IsPaused()) {
    if (autoCountdown > 0) autoCountdown -= engine.Frame().seconds;
    if (autoCountdown <= 0 && ready) Advance();
  }
  if (held && engine.Frame().backPressed) SetPaused(false);
}

// --- Auto mode and settings

void Content::SetAutoMode(bool on) {
  if (on == autoMode) return;
  autoMode = on;
  if (uiHost) uiHost->SetAutoIcon(on);
}

void Content::SuspendAutoMode() {
  if (!autoMode) return;
  SetAutoMode(false);
  resumeAutoAfterChoice = !keepAutoOffAfterChoice;
}

void Content::ResumeAutoMode() {
  if (std::exchange(resumeAutoAfterChoice, false) && !keepAutoOffAfterChoice) SetAutoMode(true);
}

void Content::ApplyTextSettings(bool newAutoMode, bool newStopAutoOnTap, bool newKeepAutoOffAfterChoice) {
  SetAutoMode(newAutoMode);
  stopAutoOnTap = newStopAutoOnTap;
  keepAutoOffAfterChoice = newKeepAutoOffAfterChoice;
}

void Content::ApplyPlaybackSettings(const PlaybackSettings& settings) {
  if (uiHost) uiHost->SetBackgroundAlpha(settings.textBackgroundAlpha);
  autoMinDelay = -2 * settings.autoModeSpeed + 3;
  autoDelayPerChar = -0.04f * settings.autoModeSpeed + 0.05f;
  typingEnabled = settings.textAnimation;
}

void Content::OnVariablesChanged(const Engine::Variables&) {
  if (!uiHost || !currentText || !textShown) return;
  std::string speaker = engine.ReplaceVariables(currentText->speaker);
  std::string text = engine.ReplaceVariables(currentText->text);
  if (speaker == shownSpeaker && text == shownText) return;
  shownSpeaker = std::move(speaker);
  shownText = std::move(text);
  uiHost->SetText(shownSpeaker, shownText);
  if (!typingBegins) uiHost->CompleteTyping();
}

// --- The story screen as a view

int Content::GetDepth() {
  auto* view = dynamic_cast<Engine::View*>(uiHost);
  return view ? view->GetDepth() : 0;
}

void Content::RenderTo(const std::shared_ptr<RenderTarget>& target) {
  if (auto* view = dynamic_cast<Engine::View*>(uiHost)) view->RenderTo(target);
}

void Content::SetVisible(bool visible) {
  if (auto* view = dynamic_cast<Engine::View*>(uiHost)) view->SetVisible(visible);
}

}  // namespace Plotvane
