// The part of `Content` that handles taps, the back key, auto mode and the player's pause.

#include <utility>

#include "modules/Content.h"

namespace Plotvane {
namespace {

/// Tolerance for rounding errors: if the segment ends within this time, the story counts as waiting for the
/// player.
constexpr float MaxRemainingSeconds = 0.01f;

}  // namespace

// Handles a tap anywhere on the screen. Returns false if other modules may handle it.
bool Content::OnInput(int /*tapX*/, int /*tapY*/, int /*screenWidth*/, int /*screenHeight*/) {
  if (autoMode.IsEnabled() && autoMode.stopsOnTap) {
    SetAutoMode(false);
    // If the player has also paused the story, don't return yet: the same tap must end the pause.
    if (!isPausedByPlayer) return true;
  }
  if (AdvanceStory()) return true;
  if (!hasText && !IsDecisionPending()) listener->OnTapIgnored();
  return false;
}

bool Content::IsBlockingInput() {
  return !isPausedByPlayer && IsDecisionPending();
}

bool Content::IsDecisionPending() const {
  return hasOptions || openPopups > 0 || pendingJumpTarget;
}

// Advances the story after a tap or in auto mode. Returns true if this consumes the tap.
bool Content::AdvanceStory() {
  if (engine.IsPreparing()) return false;
  if (isPausedByPlayer) return ResumeAfterPause();
  if (!engine.IsPlaying() || IsDecisionPending()) return false;
  // If an animation or a text is still running, the tap only completes it. The next tap continues the story.
  if (FastForwardAnimationsAndText()) return true;
  if (!IsWaitingForTap()) return false;
  ContinueAfterWaitCommand();
  return true;
}

// Ends the player's pause after a tap. Returns true if the tap is consumed: while the player has to make a
// decision, the tap must not activate an object in the scene.
bool Content::ResumeAfterPause() {
  SetPaused(false);
  return IsDecisionPending();
}

bool Content::FastForwardAnimationsAndText() {
  const bool wereAnimationsRunning = engine.FinishSpan();
  const bool isTextIncomplete = uiHost && !uiHost->IsTypingDone();
  if (isTextIncomplete) uiHost->CompleteTyping();
  return wereAnimationsRunning || isTextIncomplete;
}

void Content::ContinueAfterWaitCommand() {
  const Engine::JumpTarget target = std::exchange(waitTarget, std::nullopt);
  listener->OnInput(target);
  engine.Jump(target);
}

void Content::PauseIfRunning() {
  if (engine.IsPlaying()) SetPaused(true);
}

void Content::SetPaused(bool paused) {
  engine.SetPaused(paused);
  listener->OnPause(paused);
  isPausedByPlayer = paused;
}

void Content::UpdateModule(CommandTimeline& timeline, float) {
  hasJustStartedTyping = false;
  UpdateTextBox();
  if (pendingJumpTarget && engine.IsPlaying()) return PerformPendingJump();

  const bool isTypingDone = !uiHost || uiHost->IsTypingDone();
  const bool isWaitingForPlayer = isTypingDone && timeline.GetRemaining() < MaxRemainingSeconds;
  UpdateReadyIcon(isWaitingForPlayer);
  UpdateAutoMode(isWaitingForPlayer);
  if (isPausedByPlayer && engine.CurrentInput().backPressed) SetPaused(false);
}

void Content::PerformPendingJump() {
  const Engine::JumpTarget target = pendingJumpTarget;
  pendingJumpTarget.reset();
  engine.Jump(target);
}

void Content::UpdateTextBox() {
  const bool isVisible = hasText && !isPausedByPlayer;
  if (isTextBoxVisible == isVisible) return;
  isTextBoxVisible = isVisible;
  if (uiHost) uiHost->SetTextBoxVisible(isVisible);
}

void Content::UpdateReadyIcon(bool isWaitingForPlayer) {
  if (!uiHost || isReadyIconVisible == isWaitingForPlayer) return;
  isReadyIconVisible = isWaitingForPlayer;
  uiHost->SetReadyIcon(isWaitingForPlayer);
}

// In auto mode, continues the story when the current text has been shown long enough. `isWaitingForPlayer`:
// whether the text and the scene are complete.
void Content::UpdateAutoMode(bool isWaitingForPlayer) {
  if (!autoMode.IsEnabled() || engine.IsPaused()) return;
  autoMode.AdvanceTimer(engine.CurrentInput().seconds);
  if (autoMode.HasTimerExpired() && isWaitingForPlayer) AdvanceStory();
}

}  // namespace Plotvane
