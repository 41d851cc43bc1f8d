/*
 * Turns two kinds of story command into a running game, and the result of that game into a jump.
 * The effect of a command stores the game and both jump targets. From then on, each update passes
 * the frame time and any press to the game until it is finished and the engine can jump.
 */
#include "modules/QuickTime.h"

#include "base/Log.h"
#include "media/TextureLoader.h"

namespace Plotvane {

using Commands::QTE::Count, Commands::QTE::Rythm;

QuickTime::QuickTime(Engine& engine, Media& media) : engine(engine), media(media) {
  using enum CommandEffects::RunPolicy;
  using enum CommandEffects::Afterwards;
  // The effects outlive this constructor, so they capture the lambda by copy; the copy holds only
  // `this`.
  const auto begin = [this](const auto& command, QuickTimeGame game) {
    currentGame = std::move(game);
    successTarget = command.nextID;
    failTarget = command.failID;
  };
  effects
      .On<Count>(
          UnlessFastForwarding, [=](const Count& command) { begin(command, CountGame(command)); }, StopClock)
      .On<Rythm>(
          UnlessFastForwarding,
          [=](const Rythm& command, const CommandEffects::EventContext& context) {
            begin(command, RhythmGame(command, context.resources));
          },
          StopClock);
}

// The constructor of `RhythmGame` gets its textures by these same paths, so an image that it uses
// must be requested here.
void QuickTime::PrepareResources(const CommandList& commands, IResourceRequests& requests) {
  for (const CommandPtr& command : commands) {
    const auto* rhythm = dynamic_cast<const Rythm*>(command.get());
    if (!rhythm) continue;
    for (const std::string& path : rhythm->frames) requests.Request<TextureLoader>({path}, media);
    requests.Request<TextureLoader>({rhythm->bkgImg}, media);
    requests.Request<TextureLoader>({rhythm->markImg}, media);
  }
}

void QuickTime::OnStateStart(CommandTimeline&, const CommandList&, IResources&) {
  currentGame.emplace<std::monostate>();
}

void QuickTime::UpdateModule(CommandTimeline&, float seconds) {
  const FrameInput& frame = engine.Frame();
  const bool pressed = (frame.pointerPressed && frame.CursorWithinScreen()) || frame.spacePressed;
  const auto play = [&](auto& game) {
    // Without a game, the variant holds `std::monostate`, which has no `Update`; this check
    // discards the body for it at compile time.
    if constexpr (!std::is_same_v<decltype(game), std::monostate&>) {
      game.Update(seconds, pressed);
      // A jump is refused while a state is being prepared: the game asks again in the next frame.
      if (!game.IsFinished() || engine.IsPreparing()) return;
      // Read the outcome now: the `emplace` below destroys the object that `game` refers to.
      const bool ok = game.Succeeded();
      Log::Info(ok ? "finished! True" : "finished! False");
      const std::optional<std::string> target = ok ? successTarget : failTarget;
      currentGame.emplace<std::monostate>();
      if (target) engine.JumpByDecision(target);
    }
  };
  std::visit(play, currentGame);
}

}  // namespace Plotvane
