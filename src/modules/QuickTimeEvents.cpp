/*
 * Runs one game at a time, from the story command that starts it to the jump that follows it. The
 * effects store the game with its two targets, the update passes time and presses to it, and the
 * finish clears it before jumping. Starting a state also clears the game, so an abandoned game
 * causes no jump.
 */
#include "modules/QuickTimeEvents.h"

#include "base/Log.h"
#include "media/TextureLoader.h"

namespace Plotvane {

using CountCommand = Commands::QTE::Count;
using RhythmCommand = RhythmGame::RhythmCommand;

QuickTimeEvents::QuickTimeEvents(Engine& engine, Media& media) : engine(engine), media(media) {
  effects.RegisterBlockingEffect<CountCommand>(
      [this](const CountCommand& command) { StartQuickTimeEvent(command, CountGame(command)); });
  effects.RegisterBlockingEffect<RhythmCommand>(
      [this](const RhythmCommand& command, const CommandEffects::EventContext& context) {
        StartQuickTimeEvent(command, RhythmGame(command, context.resources));
      });
}

// A template because it reads `nextID` and `failID` from either command type; the game itself
// arrives already wrapped in the variant.
template <class GameCommand>
void QuickTimeEvents::StartQuickTimeEvent(const GameCommand& command, QuickTimeGame game) {
  currentGame = std::move(game);
  successTarget = command.nextID;
  failTarget = command.failID;
}

// Requests the images of the rhythm games: the notes (`frames`), the track (`bkgImg`) and the hit zone
// (`markImg`).
void QuickTimeEvents::PrepareResources(const CommandList& commands, IResourceRequests& requests) {
  for (const CommandPtr& command : commands) {
    // The cast gives null for other commands, including count games, which need no images.
    const auto* rhythm = dynamic_cast<const RhythmCommand*>(command.get());
    if (!rhythm) continue;
    for (const std::string& path : rhythm->frames) requests.Request<TextureLoader>({path}, media);
    requests.Request<TextureLoader>({rhythm->bkgImg}, media);
    requests.Request<TextureLoader>({rhythm->markImg}, media);
  }
}

void QuickTimeEvents::OnStateStart(CommandTimeline&, const CommandList&, IResources&) {
  currentGame.emplace<std::monostate>();
}

void QuickTimeEvents::UpdateModule(CommandTimeline&, float seconds) {
  const FrameInput& frame = engine.CurrentInput();
  // Pointer and continue input in the same frame merge into a single press.
  const bool wasJustPressed = (frame.pointerPressed && frame.CursorWithinScreen()) || frame.continuePressed;
  if (auto* const countGame = std::get_if<CountGame>(&currentGame)) {
    UpdateQuickTimeEvent(*countGame, seconds, wasJustPressed);
  } else if (auto* const rhythmGame = std::get_if<RhythmGame>(&currentGame)) {
    UpdateQuickTimeEvent(*rhythmGame, seconds, wasJustPressed);
  }
}

template <class Game>
void QuickTimeEvents::UpdateQuickTimeEvent(Game& game, float seconds, bool wasJustPressed) {
  // For example, a count game with count 5 and time 3 finishes after 3 seconds in total; 5 presses
  // then lead to `nextID`, 4 to `failID`.
  game.Update(seconds, wasJustPressed);
  // The engine ignores jumps while it prepares a state. Keep the finished game until the jump is possible.
  if (game.IsFinished() && !engine.IsPreparing()) FinishQuickTimeEvent(game.Succeeded());
}

void QuickTimeEvents::FinishQuickTimeEvent(bool hasSucceeded) {
  Log::Info(hasSucceeded ? "finished! True" : "finished! False");
  // This destroys the game that the caller still refers to, which is why the outcome is passed by
  // value.
  currentGame.emplace<std::monostate>();
  // Copy the target: the jump may start another game, which overwrites the members.
  const Engine::JumpTarget target = hasSucceeded ? successTarget : failTarget;
  // If the command has no target for this outcome, the game just ends without a jump.
  if (target) engine.ReportDecisionAndJump(target);
}

}  // namespace Plotvane
