#include "modules/Content.h"

#include <utility>

#include "story/PlaybackSettings.h"

namespace Plotvane {

namespace UI = Commands::UI;

Content::Content(Engine& engine) : engine(engine) {
  SetListener(nullptr);  // installs a listener that does nothing
  RegisterTextBoxCommands();
  RegisterWaitCommands();
  RegisterChapterEndCommands();
}

// Registers the commands that show and hide texts. They have no effect in parts of the story that the player
// skips.
void Content::RegisterTextBoxCommands() {
  using enum CommandEffects::RunPolicy;
  effects.RegisterEffect<UI::Text>(UnlessSkipped, [this](const UI::Text& text) { ShowText(text); });
  // Without a text, `UpdateTextBox` hides the text box.
  effects.RegisterEffect<UI::HideText>(UnlessSkipped, [this](const UI::HideText&) { hasText = false; });
}

// Registers the commands that wait for a tap or a decision of the player. While a jump fast-forwards the
// story, they have no effect.
void Content::RegisterWaitCommands() {
  using enum CommandEffects::RunPolicy;
  effects.RegisterEffect<ChoiceOption>(NotInFastForward,
                                       [this](const ChoiceOption& option) { AddChoiceOption(option); });
  effects.RegisterCommandHandler<UI::Popup>(
      [this](CommandTimeline& timeline, const auto& popup, IResources&) { PreparePopup(timeline, popup); });
  effects.RegisterBlockingEffect<UI::WaitInput>([this](const UI::WaitInput& wait) { StartWait(wait); });
  effects.RegisterBlockingEffect<UI::PopupYesNo>(
      [this](const UI::PopupYesNo& question) { ShowYesNoDialog(question); });
}

// Registers the effects of the commands that end a chapter or an episode. The story then stops, and the
// listener decides how it continues.
void Content::RegisterChapterEndCommands() {
  effects.RegisterBlockingEffect<UI::ChapterEnd>([this](const UI::ChapterEnd& end) {
    SetAutoMode(false);
    listener->OnChapterEnd(end.id);
  });
  effects.RegisterBlockingEffect<UI::JumpToChapter>([this](const UI::JumpToChapter& jump) {
    SetAutoMode(false);
    listener->OnJumpToChapter(jump.id, jump.chapterId);
  });
  effects.RegisterBlockingEffect<UI::EpisodeEnd>([this](const UI::EpisodeEnd& end) {
    SetAutoMode(false);
    listener->OnEpisodeEnd(end.id);
  });
}

std::shared_ptr<Engine::Module> Content::Clone() const {
  auto copy = std::make_shared<Content>(engine);
  copy->uiHost = uiHost;
  copy->listener = listener;
  copy->autoMode = autoMode;
  copy->typingEnabled = typingEnabled;
  return copy;
}

void Content::SetUiHost(IUiHost* host) {
  uiHost = host;
  if (!uiHost) return;
  uiHost->SetTextBoxVisible(false);
  uiHost->SetReadyIcon(false);
}

void Content::SetListener(IListener* newListener) {
  static IListener nullListener;
  listener = newListener ? newListener : &nullListener;
}

bool Content::Apply(CommandTimeline& timeline, const CommandPtr& command, IResources& resources) {
  return uiHost && effects.TryAddToTimeline(timeline, command, resources);
}

// Called when a section of the story starts or restarts, and after a reset. Clears the texts, options and
// dialogs that were shown before.
void Content::OnStateStart(CommandTimeline&, const CommandList&, IResources&) {
  isPausedByPlayer = false;
  waitTarget.reset();
  pendingJumpTarget.reset();
  // The next update hides the text box, unless a new text has appeared by then.
  hasText = false;
  currentText.reset();
  shownSpeaker.clear();
  shownText.clear();
  CloseChoiceAndDialogs();
}

void Content::CloseChoiceAndDialogs() {
  if (!uiHost) return;
  if (hasOptions) RemoveChoiceOptions();
  if (openPopups > 0) uiHost->CloseDialogs();
  openPopups = 0;
}

// --- Texts and waits

// Shows a text in the text box, with its variables replaced by their current values.
void Content::ShowText(const UI::Text& text) {
  if (!uiHost) return;
  hasText = true;
  currentText = text;
  shownSpeaker = engine.ReplaceVariables(text.speaker);
  shownText = engine.ReplaceVariables(text.text);
  uiHost->SetText(shownSpeaker, shownText);
  isTextBoxVisible = true;
  uiHost->SetTextBoxVisible(true);
  autoMode.StartReadingTimer(shownText);

  const bool appearsLetterByLetter = HasTypingEffect(text);
  if (!appearsLetterByLetter) uiHost->CompleteTyping();
  // Remember that typing has started in this frame. If a variable changes in the same frame,
  // `OnVariablesChanged` replaces the text, and the new one must appear letter by letter, too.
  hasJustStartedTyping = appearsLetterByLetter;
}

// Whether a new text appears letter by letter.
bool Content::HasTypingEffect(const UI::Text& text) const {
  const bool isTypingEnabled = typingEnabled && !text.disableTyping;
  const bool wasReadBefore = engine.Timeline().IsReplayingSegment();
  return isTypingEnabled && !wasReadBefore && engine.IsPlaying();
}

// Updates the visible text if it contains variables that have changed.
void Content::OnVariablesChanged(const Engine::Variables&) {
  if (!uiHost || !currentText || !hasText) return;
  std::string speaker = engine.ReplaceVariables(currentText->speaker);
  std::string text = engine.ReplaceVariables(currentText->text);
  if (speaker == shownSpeaker && text == shownText) return;
  shownSpeaker = std::move(speaker);
  shownText = std::move(text);
  uiHost->SetText(shownSpeaker, shownText);
  if (!hasJustStartedTyping) uiHost->CompleteTyping();
}

void Content::StartWait(const UI::WaitInput& wait) {
  waitTarget = wait.nextID;
  waitSegment = engine.Timeline().CurrentSegment();
}

// --- Choices

void Content::AddChoiceOption(const ChoiceOption& option) {
  const bool isAvailable = option.condition.empty() || engine.CheckCondition(option.condition);
  if (!uiHost || !isAvailable) return;
  InterruptAutoMode();
  hasOptions = true;
  uiHost->AddQuestion(engine.ReplaceVariables(option.text), option.purchaseID,
                      [this, option] { SelectChoiceOption(option); });
}

// Called when the player selects an option. Continues the story where the option leads. If the listener
// rejects the option, all options stay open.
void Content::SelectChoiceOption(ChoiceOption option) {
  if (!engine.IsPlaying() || !option.nextID || option.nextID->empty()) return;
  const std::string& target = *option.nextID;
  const bool isAccepted = listener->OnChoice(option.id, target, option.purchaseID);
  if (!isAccepted) return;
  // If the next part of the story must be loaded first, the options stay on the screen until then.
  const bool isTargetLoaded = engine.Timeline().HasEvent(target);
  if (isTargetLoaded) RemoveChoiceOptions();
  RequestJump(target);
  ResumeAutoMode();
}

void Content::RemoveChoiceOptions() {
  hasOptions = false;
  uiHost->ClearQuestions();
}

// --- Pop-ups

void Content::PreparePopup(CommandTimeline& timeline, const std::shared_ptr<UI::Popup>& popup) {
  // Turn off auto mode before the part of the story with the pop-up starts. The texts before the pop-up then
  // wait for a tap, too.
  InterruptAutoMode();
  AddPopupToTimeline(timeline, popup);
}

// Adds a pop-up to the timeline. The story continues when the player closes it.
void Content::AddPopupToTimeline(CommandTimeline& timeline, const std::shared_ptr<UI::Popup>& popup) {
  const std::string nextSegmentId = Command::NewId();
  timeline.AddEvent(popup->id, popup->startTime, [this, &timeline, popup, nextSegmentId](float) {
    if (!timeline.IsFastForwarding()) ShowPopup(*popup, nextSegmentId);
  });
  // End the segment here, so that the clock stops while the pop-up is open. Closing the pop-up jumps to the
  // next segment.
  timeline.AddSegment(nextSegmentId);
}

void Content::ShowPopup(const UI::Popup& popup, const std::string& jumpTargetOnClose) {
  if (!uiHost) return;
  ++openPopups;
  uiHost->ShowMessage(popup.title, popup.text, [this, jumpTargetOnClose] {
    --openPopups;
    RequestJump(jumpTargetOnClose);
    if (!hasOptions) ResumeAutoMode();
  });
}

void Content::ShowYesNoDialog(const UI::PopupYesNo& question) {
  if (!uiHost) return;
  ++openPopups;
  uiHost->ShowYesNoModal(
      question.title, question.text,
      [this, target = question.nextYesID] { ContinueAfterYesNoAnswer(target); },
      [this, target = question.nextNoID] { ContinueAfterYesNoAnswer(target); });
}

void Content::ContinueAfterYesNoAnswer(const Engine::JumpTarget& target) {
  --openPopups;
  if (!target || target->empty()) return;
  listener->OnContinueAfterYesNoDialog(*target);
  RequestJump(*target);
}

void Content::RequestJump(const std::string& target) {
  if (engine.IsPlaying()) {
    engine.Jump(target);
  } else {
    pendingJumpTarget = target;
  }
}

// --- Auto mode and settings

void Content::SetAutoMode(bool on) {
  if (on == autoMode.IsEnabled()) return;
  autoMode.SetEnabled(on);
  if (uiHost) uiHost->SetAutoIcon(on);
}

void Content::InterruptAutoMode() {
  const bool wasOn = autoMode.InterruptIfEnabled();
  if (wasOn && uiHost) uiHost->SetAutoIcon(false);
}

void Content::ResumeAutoMode() {
  const bool hasResumed = autoMode.ResumeIfInterrupted();
  if (hasResumed && uiHost) uiHost->SetAutoIcon(true);
}

void Content::ApplyTextSettings(bool isAutoModeOn, bool autoModeStopsOnTap,
                                bool autoModeStaysOffAfterChoice) {
  SetAutoMode(isAutoModeOn);
  autoMode.stopsOnTap = autoModeStopsOnTap;
  autoMode.staysOffAfterChoice = autoModeStaysOffAfterChoice;
}

void Content::ApplyPlaybackSettings(const PlaybackSettings& settings) {
  if (uiHost) uiHost->SetBackgroundAlpha(settings.textBackgroundAlpha);
  autoMode.SetSpeed(settings.autoModeSpeed);
  typingEnabled = settings.textAnimation;
}

// --- Drawing, delegated to the UI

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
