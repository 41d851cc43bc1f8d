// What taps, the back key and auto mode do while a story is read.

#include <utility>

#include "modules/Content.h"

namespace Plotvane {

namespace {

/// The clock counts as arrived when less than this is left, in seconds.
constexpr float NearEnd = 0.01f;

}  // namespace

bool Content::OnInput(int, int, int, int) {
  if (autoMode.IsOn() && autoMode.stopsOnTap) {
    SetAutoMode(false);
    // Whoever had hidden the text wants it back.
    if (!held) return true;
  }
  if (Advance()) return true;
  if (!textShown && !IsAnswerDue()) listener->OnTapIgnored();
  return false;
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
  if (!IsWaitingForTap()) return false;
  Engine::Target target = std::exchange(waitTarget, std::nullopt);
  listener->OnInput(target);
  engine.Jump(target);
  return true;
}

void Content::PauseIfRunning() {
  if (engine.IsPlaying()) SetPaused(true);
}

void Content::SetPaused(bool paused) {
  engine.SetPaused(paused);
  listener->OnPause(paused);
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
  if (autoMode.IsOn() && !engine.IsPaused() && autoMode.Wait(engine.Frame().seconds) && ready) Advance();
  if (held && engine.Frame().backPressed) SetPaused(false);
}

}  // namespace Plotvane
