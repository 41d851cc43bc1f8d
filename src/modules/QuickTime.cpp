#include "modules/QuickTime.h"

#include "base/Log.h"
#include "media/TextureLoader.h"

namespace Plotvane {

using Commands::QTE::Count, Commands::QTE::Rythm;

void QuickTime::PrepareResources(const CommandList& commands, IResourceRequests& requests) {
  for (const CommandPtr& command : commands) {
    const auto* rhythm = dynamic_cast<const Rythm*>(command.get());
    if (!rhythm) continue;
    for (const std::string& path : rhythm->frames) requests.Request<TextureLoader>({path}, media);
    requests.Request<TextureLoader>({rhythm->bkgImg}, media);
    requests.Request<TextureLoader>({rhythm->markImg}, media);
  }
}

bool QuickTime::Apply(CommandTimeline& timeline, const CommandPtr& command, IResources& resources) {
  const auto startWith = [&](const auto& known, QuickTimeGame game) {
    timeline.AddEvent(known->id, known->startTime, [this, &timeline, known, game = std::move(game)](float) {
      if (timeline.IsPassing()) return;
      currentGame = game;
      successTarget = known->nextID;
      failTarget = known->failID;
    });
    timeline.AddSegment();
    return true;
  };
  if (auto count = std::dynamic_pointer_cast<Count>(command)) return startWith(count, CountGame(*count));
  if (auto rhythm = std::dynamic_pointer_cast<Rythm>(command))
    return startWith(rhythm, RhythmGame(rhythm, resources));
  return false;
}

void QuickTime::OnStateStart(CommandTimeline&, const CommandList&, IResources&) {
  currentGame = {};
}

void QuickTime::UpdateModule(CommandTimeline&, float seconds) {
  const FrameInput& frame = engine.Frame();
  const bool pressed = (frame.pointerPressed && frame.PointerOnScreen()) || frame.spacePressed;
  const auto play = [&](auto& game) {
    if constexpr (!std::is_same_v<decltype(game), std::monostate&>) {
      game.Update(seconds, pressed);
      // A jump is refused while a state is being prepared: the game asks again in the next frame.
      if (!game.IsFinished() || engine.IsPreparing()) return;
      const bool ok = game.Succeeded();
      Log::Info(ok ? "finished! True" : "finished! False");
      const std::optional<std::string> target = ok ? successTarget : failTarget;
      currentGame = {};
      if (target) engine.Jump(target);
    }
  };
  std::visit(play, currentGame);
}

}  // namespace Plotvane
