#include "modules/Content.h"

#include <utility>

#include "base/Utf.h"
#include "story/PlaybackSettings.h"

namespace Plotvane {

namespace UI = Commands::UI;

Content::Content(Engine& engine) : engine(engine) {
  SetListener(nullptr);
  using enum CommandEffects::RunPolicy;
  using enum CommandEffects::Afterwards;
  effects.On<UI::Text>(UnlessSkipped, [this](const UI::Text& text) { ShowText(text); })
      .On<UI::HideText>(UnlessSkipped, [this](const UI::HideText&) { textShown = false; })
      .On<UI::WaitInput>(
          UnlessFastForwarding,
          [this](const UI::WaitInput& wait) {
            waitTarget = wait.nextID;
            waitSegment = this->engine.Timeline().CurrentSegment();
          },
          StopClock)
      .On<UI::Choice>(UnlessFastForwarding, [this](const UI::Choice& choice) { OfferChoice(choice); })
      .OnPrepare<UI::Popup>(
          [this](CommandTimeline& timeline, const auto& popup, IResources&) { PlacePopup(timeline, popup); })
      .On<UI::PopupYesNo>(
          UnlessFastForwarding, [this](const UI::PopupYesNo& question) { ShowYesNo(question); }, StopClock)
      .On<UI::ChapterEnd>(
          UnlessFastForwarding,
          [this](const UI::ChapterEnd& end) {
            SetAutoMode(false);
            listener->OnChapterEnd(end.id);
          },
          StopClock)
      .On<UI::JumpToChapter>(
          UnlessFastForwarding,
          [this](const UI::JumpToChapter& jump) {
            SetAutoMode(false);
            listener->OnJumpToChapter(jump.id, jump.chapterId);
          },
          StopClock)
      .On<UI::EpisodeEnd>(
          UnlessFastForwarding,
          [this](const UI::EpisodeEnd& end) {
            SetAutoMode(false);
            listener->OnEpisodeEnd(end.id);
          },
          StopClock);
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
  static IListener nobody;
  listener = newListener ? newListener : &nobody;
}

bool Content::Apply(CommandTimeline& timeline, const CommandPtr& command, IResources& resources) {
  return uiHost && effects.Apply(timeline, command, resources);
}

void Content::ShowText(const UI::Text& text) {
  if (!uiHost) return;
  textShown = true;
  currentText = text;
  shownSpeaker = engine.ReplaceVariables(text.speaker);
  shownText = engine.ReplaceVariables(text.text);
  uiHost->SetText(shownSpeaker, shownText);
  textBoxVisible = true;
  uiHost->SetTextBoxVisible(true);
  autoMode.Begin(Utf16Length(shownText));
  typingBegins =
      !text.disableTyping && engine.IsPlaying() && typingEnabled && !engine.Timeline().IsReplaying();
  if (!typingBegins) uiHost->CompleteTyping();
}

void Content::OfferChoice(const UI::Choice& choice) {
  if (!uiHost || (!choice.condition.empty() && !engine.CheckCondition(choice.condition))) return;
  InterruptAutoMode();
  choicesShown = true;
  uiHost->AddQuestion(engine.ReplaceVariables(choice.text), choice.purchaseID,
                      [this, choice] { SelectChoice(choice); });
}

void Content::SelectChoice(const UI::Choice& choice) {
  if (!engine.IsPlaying() || !choice.nextID || choice.nextID->empty()) return;
  if (!listener->OnChoice(choice.id, *choice.nextID, choice.purchaseID)) return;
  // The start of the next state takes the answers away. Within this one, nothing else does.
  const std::string target = *choice.nextID;
  if (engine.Timeline().HasEvent(target)) {
    choicesShown = false;
    uiHost->ClearQuestions();
  }
  ContinueAt(target);
  ContinueAutoMode();
}

void Content::PlacePopup(CommandTimeline& timeline, const std::shared_ptr<UI::Popup>& popup) {
  InterruptAutoMode();
  // Behind all that the pop-up stops.
  const std::string afterPopup = Command::NewId();
  timeline.AddEvent(popup->id, popup->startTime, [this, &timeline, popup, afterPopup](float) {
    if (!timeline.IsFastForwarding()) ShowPopup(*popup, afterPopup);
  });
  timeline.AddSegment();
  timeline.AddMarker(afterPopup);
}

void Content::ShowPopup(const UI::Popup& popup, const std::string& afterPopup) {
  if (!uiHost) return;
  ++openPopups;
  uiHost->ShowMessage(popup.title, popup.text, [this, afterPopup] {
    --openPopups;
    ContinueAt(afterPopup);
    if (!choicesShown) ContinueAutoMode();
  });
}

void Content::ShowYesNo(const UI::PopupYesNo& popup) {
  if (!uiHost) return;
  ++openPopups;
  auto answer = [this](const Engine::Target& target) {
    return [this, target] {
      --openPopups;
      if (!target || target->empty()) return;
      listener->OnYesNoAnswer(*target);
      ContinueAt(*target);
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

// --- Auto mode and settings

void Content::SetAutoMode(bool on) {
  if (on == autoMode.IsOn()) return;
  autoMode.Set(on);
  if (uiHost) uiHost->SetAutoIcon(on);
}

void Content::InterruptAutoMode() {
  if (autoMode.Interrupt() && uiHost) uiHost->SetAutoIcon(false);
}

void Content::ContinueAutoMode() {
  if (autoMode.Continue() && uiHost) uiHost->SetAutoIcon(true);
}

void Content::ApplyTextSettings(bool isOn, bool stopAutoOnTap, bool keepAutoOffAfterChoice) {
  SetAutoMode(isOn);
  autoMode.stopsOnTap = stopAutoOnTap;
  autoMode.staysOffAfterChoice = keepAutoOffAfterChoice;
}

void Content::ApplyPlaybackSettings(const PlaybackSettings& settings) {
  if (uiHost) uiHost->SetBackgroundAlpha(settings.textBackgroundAlpha);
  autoMode.SetSpeed(settings.autoModeSpeed);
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
